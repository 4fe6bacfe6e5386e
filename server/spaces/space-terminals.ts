import type { Engine } from './engine/engine'

// Programs of a container are in no list of this machine's, and they go on there when whoever started them from here is gone.

type Place = { engine: Engine; container: string }

/** This variable has the terminal, and the session of its first program, which others leave on purpose. */
const mark = 'MORVALEN_TERMINAL'

/** The same command, with the mark of its terminal. */
export const markTerminal = (terminalId: string, command: string[]): string[] => [
  ...['sh', '-c', `export ${mark}=${terminalId}_$$; exec "$@"`, 'sh'],
  ...command,
]

// Some end meanwhile, which is no failure.
const readProcesses = `cd /proc; for pid in [0-9]*; do cat $pid/stat && tr '\\0' '\\n' <$pid/environ | sed -n 's/^${mark}=//p'; done; true`

/** Also those that go on in the background when their shell has ended. Rejects where nobody can look. */
async function listProcesses({ engine, container }: Place, terminalId: string) {
  const { isFine, output } = await engine.try(['exec', container, 'sh', '-c', readProcesses], { longest: 10_000 })
  if (!isFine) throw new Error('The programs of this space could not be listed.')
  // Number, name, state, parent, group and session of each, then the mark. Some programs start others without it.
  const marked = new RegExp(String.raw`^\d+ \(.*\) \S \d+ \d+ (\d+) .*\n${terminalId}_\1$`, 'm').exec(output)
  const all = [...output.matchAll(/^(\d+) \((.*)\) [^Z] \d+ \d+ (\d+) /gm)]
  return all.map(([, pid = '', name = '', session]) => ({ pid, name, session })).filter(({ session }) => session === marked?.[1])
}

/** By name: a shell that waits is nothing. */
export async function listTerminalCommands(place: Place, terminalId: string): Promise<string[]> {
  const commands = (await listProcesses(place, terminalId)).filter(({ pid, session }) => pid !== session)
  return [...new Set(commands.map(({ name }) => name))]
}

/** In the words of a shell: they may finish what they are about, for eight seconds. */
const end = `signal=$1; shift; kill -$signal "$@"; kill -CONT "$@"
for second in 1 2 3 4 5 6 7 8; do
  sleep 1; left=; for pid; do kill -0 $pid && left=1; done; [ "$left" ] || exit 0
done
kill -KILL "$@"`

/** "HUP" is for shells, as when the window of a terminal program closes. Others may take it for something else. */
export async function endTerminalPrograms(place: Place, terminalId: string, signal: 'HUP' | 'TERM'): Promise<void> {
  const pids = (await listProcesses(place, terminalId)).map(({ pid }) => pid)
  if (pids.length === 0) return
  await place.engine.try(['exec', place.container, 'sh', '-c', end, 'sh', signal, ...pids], { longest: 15_000 })
}
