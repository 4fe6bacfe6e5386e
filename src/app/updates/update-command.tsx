import { CommandLine } from '../../ui/command-line'

/** What updates the server from a terminal. */
export function UpdateCommand({ command = 'morvalen update' }: { command?: string }) {
  return <CommandLine command={command} />
}
