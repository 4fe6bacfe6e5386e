/**
 * Words a command whose JSON output supplies a project's variables. Values set by hand take
 * precedence over the ones it prints. Saving and running fail separately, since a saved command
 * may still not run. The four unsuccessful outcomes under status each end by saying that nothing
 * changed, so they are true only while the earlier variables are kept. The limit of a minute is
 * part of the text and has no placeholder, so it has to be edited whenever the real limit changes.
 */
export const variablesCommand = {
  'settings.projects.environment.command.label': 'Variables from a command',
  'settings.projects.environment.command.info':
    'It runs in the folder of the project and prints a JSON object. What you set above comes first.',
  'settings.projects.environment.command.saveAndRun': 'Save and run',
  'settings.projects.environment.command.runAgain': 'Run again',
  'settings.projects.environment.command.running': 'Running…',
  'settings.projects.environment.command.remove': 'Remove',
  'settings.projects.environment.saveFailed': 'The command was not saved',
  'settings.projects.environment.runFailed': 'The command could not be run',
  'settings.projects.environment.status.appliedSingle': 'It gave one variable.',
  'settings.projects.environment.status.appliedPlural': 'It gave {count} variables.',
  'settings.projects.environment.status.exitCode': 'It failed with exit code {code}, so nothing changed.',
  'settings.projects.environment.status.stopped': 'It was stopped, so nothing changed.',
  'settings.projects.environment.status.timeout': 'It took longer than a minute, so nothing changed.',
  'settings.projects.environment.status.output': 'It printed no JSON object of variables, so nothing changed.',
} as const
