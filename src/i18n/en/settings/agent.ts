/** For what OpenCode installs and runs. */
export const agent = {
  'settings.agent.unsaved': 'Not saved yet',
  'settings.agent.interruption.question': 'Save now?',
  'settings.agent.interruption.one': 'A session is at work. OpenCode may restart to apply this, which stops it.',
  'settings.agent.interruption.many': '{count} sessions are at work. OpenCode may restart to apply this, which stops them.',
  'settings.agent.manualRestart': 'Saved. It takes effect when you restart OpenCode.',
  'settings.agent.reloadFailed': 'Saved, but OpenCode could not apply it. Restart OpenCode to try again.',
} as const
