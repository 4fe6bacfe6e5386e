import type { Engine } from './engine/engine'

// Programs of a container are in no list of this machine's, and they go on there when whoever started them from here is gone.

type Place = { engine: Engine; container: string }

/** By this variable the programs of a terminal are known. */
const mark = 'MORVALEN_TERMINAL'

export const markTerminal = (terminalId: string): string[] => ['--env', `${mark}=${terminalId}`]

const readProcesses = `cd /proc; for pid in [0-9]*; do cat $pid/stat && tr '\\0' '\\n' <$pid/environ | sed -n 's/^${mark}=//p'; done`

/** All that have not left the terminal on purpose. */
async function listProcesses({ engine, container }: Place, terminalId: string) {
  const { output } = await engine.try(['exec', container, 'sh', '-c', readProcesses], { longest: 10_000 })
  // Its number, name, state, parent, group, session and terminal, which is 0 where there is none.
  const lines = output.matchAll(/^(\d+) \((.*)\) [^Z] \d+ \d+ (\d+) [1-9].*(?:\n(\w+)$)?/gm)
  const all = [...lines].map(([, pid = '', name = '', session, terminal]) => ({ pid, name, session, terminal }))
  // Some programs start others without the variables that they have.
  const sessions = new Set(all.filter(({ terminal }) => terminal === terminalId).map(({ session }) => session))
  return all.filter(({ session }) => sessions.has(session))
}

/** By name: a shell that waits is nothing. */
export async function listTerminalCommands(place: Place, terminalId: string): Promise<string[]> {
  const commands = (await listProcesses(place, terminalId)).filter(({ pid, session }) => pid !== session)
  return [...new Set(commands.map(({ name }) => name))]
}

/** As when the window of a terminal program closes. */
export async function endTerminalPrograms(place: Place, terminalId: string): Promise<void> {
  const pids = (await listProcesses(place, terminalId)).map(({ pid }) => pid)
  if (pids.length === 0) return
  const end = 'kill -HUP "$@"; kill -CONT "$@"; sleep 2; kill -KILL "$@"'
  await place.engine.try(['exec', place.container, 'sh', '-c', end, 'sh', ...pids], { longest: 10_000 })
}
