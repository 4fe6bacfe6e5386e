import { runKeyOf, useOutbox } from '../../chat/outbox/outbox'
import { readMultiRunMembership } from '../../sessions/attempts/membership'
import { getMultiRunIndex } from '../../sessions/attempts/run-index'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import type { SessionNode } from './session-node'

/** Several attempts at one thing, which show as one. */
export type SessionRun = { runKey: string; title: string; nodes: readonly SessionNode[] }

/** By run, those with company. The first one has some as soon as others are on their way: it would jump from place to place. */
export function findRuns(nodes: readonly SessionNode[]): ReadonlyMap<string, SessionRun> {
  const runs = new Map<string, { runKey: string; title: string; nodes: SessionNode[] }>()
  for (const node of nodes) {
    const membership = node.session.time.archived === undefined ? readMultiRunMembership(node.session) : null
    if (!membership) continue
    const {
      group: { id: runKey },
      title,
      groupSlug,
    } = membership
    const run = runs.get(runKey) ?? { runKey, title: title ?? groupSlug, nodes: [] }
    run.nodes.push(node)
    runs.set(runKey, run)
  }
  const { messages } = useOutbox.getState()
  const isAlone = ({ runKey, nodes: held }: SessionRun) => held.length === 1 && !messages.some((message) => runKeyOf(message) === runKey)
  return new Map([...runs].filter(([, run]) => !isAlone(run)))
}

/** Runs of a scheduled task that has a newer one among them. */
export function findOlderTaskRuns(nodes: readonly SessionNode[]): ReadonlySet<unknown> {
  const tasks = new Set<string>()
  return new Set(
    nodes.filter(({ session }) => {
      const { taskId } = readMorvalenMetadata(session)
      const isOlder = taskId !== undefined && tasks.has(taskId)
      if (taskId !== undefined) tasks.add(taskId)
      return isOlder
    }),
  )
}

/** A run takes the place of its first session. */
export function groupByRun(nodes: readonly SessionNode[]): (SessionNode | SessionRun)[] {
  const runs = findRuns(nodes)
  if (runs.size === 0) return [...nodes]
  const runOf = new Map([...runs.values()].flatMap((run) => run.nodes.map((node) => [node, run] as const)))
  return nodes.flatMap((node) => {
    const run = runOf.get(node)
    return run ? (run.nodes[0] === node ? orderAsCompared(run) : []) : node
  })
}

/** The attempts stand as in the comparison, and don't change places while they work. */
function orderAsCompared(run: SessionRun): SessionRun {
  const ids = getMultiRunIndex().groups.get(run.runKey)?.memberIds ?? []
  const placeOf = ({ session }: SessionNode) => Math.max(ids.indexOf(session.id), 0)
  return { ...run, nodes: run.nodes.toSorted((one, other) => placeOf(one) - placeOf(other)) }
}
