/** For what OpenCode installs and runs. */
export const agent = {
  'settings.agent.unsaved': 'Not saved yet',
  'settings.agent.interruption.question': 'Save now?',
  'settings.agent.interruption.one': 'A session is at work. OpenCode may start anew to take this up, which stops it.',
  'settings.agent.interruption.many': '{count} sessions are at work. OpenCode may start anew to take this up, which stops them.',
  'settings.agent.manualRestart': 'Saved. Restart your OpenCode for it to count.',
  'settings.agent.reloadFailed': 'Saved, but OpenCode has not taken it up. Restart it to try again.',
} as const
