import type { Kernel, Run } from '../kernel'
import { perKernel } from '../tools/per-kernel'
import type { Turn } from './turn'

type Work = (turn: Turn) => Promise<void>

/** What subagents are to play, until their sessions have begun. */
const waiting = perKernel((_kernel: Kernel) => new Map<string, Work[]>())

export function delegate(parent: Run, title: string, work: Work): void {
  const key = keyOf(parent.sessionID, title)
  const works = waiting(parent.kernel)
  works.set(key, [...(works.get(key) ?? []), work])
}

/** The work a subagent's session was begun for. Nothing for every other session, and for its later prompts. */
export function takeDelegatedWork({ kernel, session }: Run): Work | undefined {
  if (!session.parentID) return undefined
  const key = keyOf(session.parentID, session.title ?? '')
  const works = waiting(kernel)
  const [first, ...rest] = works.get(key) ?? []
  if (rest.length > 0) works.set(key, rest)
  else works.delete(key)
  return first
}

function keyOf(parentID: string, title: string): string {
  return `${parentID}:${title}`
}
