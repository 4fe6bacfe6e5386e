import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { z } from 'zod'
import { TraceKind } from '../storage/traces'
import { listSessionProcesses, readStartOf, signalProcess } from './session-processes'

/** In milliseconds. */
const timeToEnd = 2_000

/** What runs in a terminal, by its first program. */
const traces = new TraceKind(
  'terminal',
  z.object({ first: z.int().positive(), start: z.string().nullable(), boot: z.string() }),
  async (trace) => {
    const { first, start, boot } = trace.data
    const current = readStartOf(first)
    // While anything of the terminal runs, nobody else gets the number.
    if (boot === readBoot() && (current === null || current === start)) await endAll(first)
    await trace.strike()
  },
)

/** To be struck off when nothing in the terminal runs any more. */
export function noteTerminal(first: number) {
  return traces.note({ first, start: readStartOf(first), boot: readBoot() })
}

/** As when a terminal is closed: a program that was started while others ran may have kept them from hearing of the end. */
async function endAll(first: number): Promise<void> {
  const list = () => [...(readStartOf(first) === null ? [] : [first]), ...listSessionProcesses(first).map(({ pid }) => pid)]
  const signal = (name: NodeJS.Signals) => list().forEach((pid) => signalProcess(pid, name))
  signal('SIGHUP')
  signal('SIGCONT')
  for (const end = Date.now() + timeToEnd; list().length > 0 && Date.now() < end;) await wait(50)
  signal('SIGKILL')
}

function readBoot(): string {
  return process.platform === 'linux' ? readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim() : ''
}
