import { spawn } from 'node:child_process'
import { z } from 'zod'
import { variableValue, isEnvironmentVariableName, type CommandStatus } from '../../src/contract/environment-variables'
import { parseJson } from '../../src/lib/parse-json'
import { outerVariables } from '../processes/outer-variables'
import { follow, ownGroup } from '../processes/run-program'

const longestRun = 60_000

/** As `direnv export json` prints them. Null stands for one that should be taken away, which can't be done here. */
const printed = z.record(
  z.string().refine(isEnvironmentVariableName),
  z.union([variableValue, z.number().transform(String), z.boolean().transform(String), z.null()]),
)

type CommandResult = { status: CommandStatus; variables?: Record<string, string> }

/** Runs a command of the user's that prints variables. What it prints is secret and told to nobody. */
export async function runVariablesCommand(
  folder: string,
  command: string,
  known: Readonly<Record<string, string>>,
): Promise<CommandResult> {
  const signal = AbortSignal.timeout(longestRun)
  const child = spawn(command, { ...ownGroup(folder), env: { ...outerVariables(), ...known }, shell: true })
  const { isFine, code, output } = await follow(child, folder, { signal })
  if (signal.aborted) return { status: { state: 'failed', reason: 'timeout' } }
  if (!isFine) return { status: { state: 'failed', reason: 'exit', ...(code !== null && { exitCode: code }) } }
  // With nothing to tell, some print nothing.
  const read = printed.safeParse(parseJson(output.trim() || '{}'))
  if (!read.success) return { status: { state: 'failed', reason: 'output' } }
  const entries = Object.entries(read.data).filter((entry): entry is [string, string] => entry[1] !== null)
  return { status: { state: 'applied', count: entries.length }, variables: Object.fromEntries(entries) }
}
