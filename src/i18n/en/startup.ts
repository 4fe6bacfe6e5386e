/**
 * Holds the English wording for a start that is slow or fails: a server or OpenCode that does not
 * answer, an outdated server, a damaged file, and an address where another server now answers.
 * Each key is the full dotted name that a lookup uses, so a renamed key loses its translations
 * until they are renamed as well. Words in braces, such as {server}, {version}, {file} and {name},
 * are places for values, and a translation has to keep those names. With {file} given as
 * "settings.json", the title reads "settings.json was damaged". `as const` keeps keys and
 * sentences as literal types.
 */
export const startup = {
  'startup.connecting': 'Connecting to {server}…',
  'startup.initRecovery.title': 'Morvalen could not start',
  'startup.initRecovery.serverUnreachable': 'The server does not answer. Morvalen goes on by itself as soon as it is back.',
  'startup.initRecovery.openCodeUnavailable':
    'The server is there, but OpenCode is not running. Morvalen goes on by itself as soon as it is.',
  'startup.initRecovery.openCodeFailed': 'OpenCode could not be started on the server. Once it runs, Morvalen goes on by itself.',
  'startup.initRecovery.loadAgents': 'OpenCode runs, but does not say which agents it has. Its configuration may be at fault.',
  'startup.initRecovery.unexpected': 'Something went wrong on the way. Trying again often helps.',
  'startup.initRecovery.lastError': 'What went wrong',
  'startup.initRecovery.binary': 'Program',
  'startup.initRecovery.error': 'Message',
  'startup.initRecovery.retrying': 'Trying…',
  'startup.initRecovery.report': 'Full report…',

  'startup.serverOutdated.title': 'The server is too old',
  'startup.serverOutdated.checking': 'Looking for an update',
  'startup.serverOutdated.noUpdate': 'The server knows of no update.',
  'startup.serverOutdated.description':
    'It runs Morvalen {version}, which this window cannot work with. Update the server, then try again.',

  'startup.desktop.failed': 'Desktop startup failed — please restart the app.',
  'startup.desktop.slow': 'Desktop startup is taking longer than expected…',
  'startup.overlay.slow': 'Still starting. This takes longer than usual.',

  'startup.damagedFile.title': '{file} was damaged',
  'startup.damagedFile.restored': 'The last good copy has taken its place. What changed after it is missing.',
  'startup.damagedFile.begunAnew': 'There was no copy of it, so it was begun anew.',
  'startup.damagedFile.keptAs': 'The damaged file is kept as {name}.',

  'startup.connection.serverUnreachable': 'The server does not answer',
  'startup.connection.openCodeUnavailable': 'OpenCode does not answer',
  'startup.otherServerHere.kept': 'What you have written for the former one is kept for it, and has not been sent to this one.',
  'startup.otherServerHere.title': 'Another server answers at this address now',
  'startup.otherServerHere.description':
    'Nothing of this page is sent to it. Copy what you still need from half-filled forms, then reload the window.',
  'startup.openRequest.textKept': 'What you wrote in the small window waits here, where a new session is written.',
  'startup.openRequest.elsewhere': 'What you wanted to open belongs to another server.',
  'startup.openRequest.otherServer': 'That belongs to another server, which can’t be reached now',
  'startup.connection.otherServer': 'Other server',
  'startup.connection.description': 'Morvalen keeps trying.',
} as const
