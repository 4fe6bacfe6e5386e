/**
 * For the shell of this machine, as one command. They run in the same one, so what "cd" and "export" do holds for the next. Each is a
 * group of its own: "||" in one doesn't save those before it, and a comment at its end doesn't take the next ones away.
 */
export function joinSetupCommands(commands: readonly string[], isWindows = process.platform === 'win32'): string | undefined {
  const own = commands.map((command) => command.trim()).filter((command) => command.split('\n').some((line) => !/^\s*(#|$)/.test(line)))
  return own.map((command) => (isWindows ? `( ${command} )` : `{ ${command}\n}`)).join(' && ') || undefined
}
