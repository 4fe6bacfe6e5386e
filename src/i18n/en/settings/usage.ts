/**
 * Words the providers' limits, the access used to ask for them and the reasons why asking failed.
 * {percent} has to bring its own sign, as the text has none: one limit reads "40% used" or "60%
 * left", depending on the display chosen. The hints on keys and sign-ins promise that these go to
 * one provider only, so they must change along with any change in where these are sent. Failures
 * are split by remedy: a refused key is replaced, an expired sign-in is renewed by starting its
 * program, and a missing one needs a new sign-in.
 */
export const usage = {
  'settings.page.usage.title': 'Provider limits',
  'settings.page.usage.description':
    'How much your providers still allow you, and when your limits renew. They are asked only while this page or the work status shows them.',
  'settings.usage.display.label': 'What to show',
  'settings.usage.display.usage': 'Used',
  'settings.usage.display.remaining': 'Left',
  'settings.usage.refresh': 'Refresh',
  'settings.usage.loadFailed': 'The providers could not be listed.',
  'settings.usage.asOf': 'Last updated: {time}.',

  'settings.usage.showInWorkStatus': 'Show {provider} in the work status',
  'settings.usage.shownInWorkStatus': 'Shown in the work status',
  'settings.usage.hiddenInWorkStatus': 'Not shown in the work status',

  'settings.usage.access.addKey': 'Add key',
  'settings.usage.access.changeKey': 'Change key',
  'settings.usage.access.keyOf': 'Key of {provider}',
  'settings.usage.access.save': 'Save',
  'settings.usage.access.saveFailed': 'The key could not be saved.',
  'settings.usage.access.keyHint': 'It stays on the server and is sent to {provider} only.',
  'settings.usage.access.copilotHint':
    'It stays on the server and is sent to GitHub only. “gh auth token” in a terminal prints one that works.',
  'settings.usage.access.fromEnvironment': 'Asked with the key in {name}.',
  'settings.usage.access.useSignIn': 'Use the sign-in of “{program}”',
  'settings.usage.access.signInHint':
    'Reads the sign-in that the program “{program}” keeps on the server’s machine, and sends it to {provider} only.',
  'settings.usage.access.forgetKey': 'Remove the key of {provider}',
  'settings.usage.access.forgetSignIn': 'Stop using the sign-in of {provider}',

  'settings.usage.limit.time': 'Within {period}',
  'settings.usage.limit.all': 'All use',
  'settings.usage.limit.extra': 'Extra usage',
  'settings.usage.limit.credits': 'Credits',
  'settings.usage.limit.balance': 'Balance',
  'settings.usage.limit.chat': 'Chat',
  'settings.usage.limit.completions': 'Completions',
  'settings.usage.limit.premium': 'Premium requests',
  'settings.usage.limit.tools': 'Searches and tools',
  'settings.usage.limit.usedPercent': '{percent} used',
  'settings.usage.limit.leftPercent': '{percent} left',
  'settings.usage.limit.leftAmount': '{amount} left',
  'settings.usage.limit.unknown': 'Not known',
  'settings.usage.limit.resets': 'Renews {time}',
  'settings.usage.limit.none': '{provider} reports no limits for this account.',

  'settings.usage.failure.refusedKey': '{provider} refuses this key. Make a new one there, then change it in the settings.',
  'settings.usage.failure.refusedSignIn':
    '{provider} refuses this sign-in. Sign in again with “{program}” in a terminal of the server, then refresh.',
  'settings.usage.failure.expired':
    'The sign-in has expired. Start “{program}” once in a terminal of the server: that renews it. Then refresh.',
  'settings.usage.failure.signedOut': 'Nobody is signed in. Run “{program}” in a terminal of the server and sign in, then refresh.',
  'settings.usage.failure.busy': '{provider} was asked too often. Refresh in a few minutes.',
  'settings.usage.failure.unreachable': '{provider} does not answer. Check the server’s connection, then refresh.',
  'settings.usage.failure.unknownAnswer': '{provider} answered in a form that this version of Morvalen does not know. A newer one may.',
  'settings.usage.failure.server': 'The server could not be asked. Refresh to try again.',
} as const
