/** The commands that scripts run. Agents may run exactly these without asking. */
export const commands = {
  lines: 'node morvalen-demo/programs/lines.mjs',
  countdown: 'node morvalen-demo/programs/countdown.mjs',
  stuck: 'node morvalen-demo/programs/stuck.mjs',
  crash: 'node morvalen-demo/programs/crash.mjs',
  unknown: 'morvalen-demo-program-that-does-not-exist',
  picture: 'node morvalen-demo/programs/picture.mjs',
  progress: 'node morvalen-demo/programs/progress.mjs',
  silent: 'node --check morvalen-demo/programs/progress.mjs',
  recipeTest: 'node morvalen-demo/recipes/scale.test.mjs',
}

/**
 * Taken from the object above, so a command added there is in this list as well. The entries are
 * whole command lines, and the same program with an extra argument is a different string.
 */
export const demonstrationCommands = Object.values(commands)
