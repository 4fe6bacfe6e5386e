/**
 * Explains why the OpenCode that was found is too old, and follows an installation from start to
 * failure. The remedy depends on who runs the program: update the application that bundles it,
 * update and restart a separate one, or do both from here. Progress names only what has arrived,
 * as in "12 MB so far", and promises no total. The failed texts with a suffix are whole sentences,
 * so one of them can fill {reason} in the general text. Flat keys allow that general text to sit
 * at a name which also begins longer ones; nested objects could not hold both.
 */
export const opencodeCompatibility = {
  'opencodeCompatibility.title.first': 'This is OpenCode 1',
  'opencodeCompatibility.title.beta': 'This is a beta of OpenCode',
  'opencodeCompatibility.title.old': 'This OpenCode is too old',
  'opencodeCompatibility.bundled': 'Morvalen needs OpenCode {minimum} or later. Update Morvalen, which brings it along.',
  'opencodeCompatibility.external': 'Morvalen needs OpenCode {minimum} or later. Update the one that runs by itself, then restart it.',
  'opencodeCompatibility.local': 'Morvalen needs OpenCode {minimum} or later. Update it and restart it here, or choose another program.',
  'opencodeCompatibility.install': 'Install it for Morvalen',
  'opencodeCompatibility.installing': 'Installing OpenCode…',
  'opencodeCompatibility.received': 'Installing OpenCode, {megabytes} MB so far…',
  'opencodeCompatibility.starting': 'Starting OpenCode…',
  'opencodeCompatibility.callOff': 'Cancel',
  'opencodeCompatibility.failed': 'OpenCode could not be installed. {reason}',
  'opencodeCompatibility.failed.npm-missing':
    'npm is not installed on this server’s machine. It comes with Node.js: install that, then try again.',
  'opencodeCompatibility.failed.network': 'npm can’t reach its registry. Check the network of this server’s machine, then try again.',
  'opencodeCompatibility.failed.disk-full': 'There is no room left on the disk of this server’s machine. Make some, then try again.',
  'opencodeCompatibility.failed.not-allowed': 'npm may not write to its folders on this server’s machine. Run the command there yourself.',
  'opencodeCompatibility.failed.not-found':
    'The registry that npm uses on this server’s machine doesn’t have OpenCode. Ask who runs it, or choose another one.',
} as const
