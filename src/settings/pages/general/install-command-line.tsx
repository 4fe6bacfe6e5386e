import { CommandLine } from '../../../ui/command-line'

/** What installs OpenCode from a terminal, on every system. */
export function InstallCommandLine() {
  return <CommandLine command="npm install -g @opencode/cli" />
}
