import type { SetupOutput } from '../../src/contract/spaces'
import type { Engine } from './engine/engine'

type Setup = NonNullable<SetupOutput['setup']>

/** In seconds. */
const longestCommand = 30 * 60
const timedOutCode = 124
const keptOutput = 200_000

/** Runs them in the space, one after the other, up to the first that fails. `note` answers whether to go on. */
export async function runSetupCommands(
  { engine, container, folder }: { engine: Engine; container: string; folder: string },
  commands: readonly string[],
  note: (setup: Setup, output: string | null) => Promise<boolean>,
): Promise<void> {
  const total = commands.length
  const startedAt = new Date().toISOString()
  const fresh = { total, startedAt, finishedAt: null, exitCode: null, timedOut: false }
  let output = ''
  for (const [index, command] of commands.entries()) {
    if (!(await note({ ...fresh, state: 'running', index, command }, null))) return
    // What bash says about the command belongs to its output, too.
    const line = ['sh', '-c', 'exec "$@" 2>&1', 'sh', 'timeout', '--kill-after=5', String(longestCommand), 'bash', '-c', command]
    const result = await engine.try(['exec', '--workdir', folder, container, ...line], { longest: (longestCommand + 60) * 1000 })
    output = (result.output + result.messages).slice(-keptOutput)
    if (result.isFine) continue
    const failed = { ...fresh, state: 'failed' as const, index, command, exitCode: result.code, timedOut: result.code === timedOutCode }
    await note({ ...failed, finishedAt: new Date().toISOString() }, output)
    return
  }
  await note(
    { ...fresh, state: 'done', index: total - 1, command: commands.at(-1)!, exitCode: 0, finishedAt: new Date().toISOString() },
    output,
  )
}
