export const opencodeCompatibility = {
  'opencodeCompatibility.title': 'This OpenCode is too old',
  'opencodeCompatibility.bundled': 'Morvalen needs OpenCode {minimum} or later. Update Morvalen, which brings it along.',
  'opencodeCompatibility.external': 'Morvalen needs OpenCode {minimum} or later. Update the one that runs by itself, then restart it.',
  'opencodeCompatibility.local': 'Morvalen needs OpenCode {minimum} or later. Update it and restart it here, or choose another program.',
  'opencodeCompatibility.install': 'Install the newest OpenCode',
  'opencodeCompatibility.installing': 'Installing…',
  'opencodeCompatibility.installDescription': 'npm puts it on the machine of this server, for all programs of its user.',
  'opencodeCompatibility.failed': 'OpenCode could not be installed.',
} as const
