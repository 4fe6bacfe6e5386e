import type { TranslationKey } from '../../i18n/translate'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { untilPainted } from '../../ui/after-paint'
import { say } from '../../ui/say'
import { toast } from '../../ui/toast'
import { stageGitPaths, unstageGitPaths } from '../api/changes-api'
import { showMovedFiles } from '../state/git-state'

// Clicks show at once; git follows one batch after the other, in the order of the clicks. What is clicked while it is at work
// joins the batch that waits.

type Direction = 'stage' | 'unstage'
type Batch = {
  direction: Direction
  /** Files were taken together. What is chosen by itself is staged in any case. */
  isBulk: boolean
  paths: Set<string>
  ends: (() => void)[]
}
type Queue = { waiting: Batch[]; run: Promise<void> | null }

const queues = new Map<string, Queue>()

export function moveIndexPaths(directory: string, paths: readonly string[], direction: Direction): void {
  if (paths.length === 0) return
  const key = queueKey(directory)
  const queue = queues.get(key) ?? { waiting: [], run: null }
  queues.set(key, queue)
  const isBulk = paths.length > 1
  let batch = queue.waiting.at(-1)
  if (batch?.direction !== direction || batch.isBulk !== isBulk)
    queue.waiting.push((batch = { direction, isBulk, paths: new Set(), ends: [] }))
  for (const path of paths) batch.paths.add(path)
  batch.ends.push(showMovedFiles(directory, paths, direction))
  queue.run ??= work(directory, queue).finally(() => queues.delete(key))
  // The rows of these files go to another group, and the focus to another row.
  const path = paths.length === 1 ? paths[0]! : translateNow('gitView.changes.manyFiles', { count: paths.length })
  say(translateNow(direction === 'stage' ? 'gitView.changes.staged' : 'gitView.changes.unstaged', { path }))
}

/** Settles when git has done all that was clicked. */
export async function settleIndexMoves(directory: string): Promise<void> {
  await queues.get(queueKey(directory))?.run
}

function queueKey(directory: string): string {
  return `${getRuntimeKey()}\n${normalizePath(directory)}`
}

type Work = { run(directory: string, paths: string[], isBulk: boolean): Promise<void>; failure: TranslationKey }

const works: Record<Direction, Work> = {
  stage: { run: stageGitPaths, failure: 'gitView.changes.stageFailed' },
  unstage: { run: unstageGitPaths, failure: 'gitView.changes.unstageFailed' },
}

async function work(directory: string, { waiting }: Queue): Promise<void> {
  const runtimeKey = getRuntimeKey()
  // One click may bring several calls of this in a row. To send thousands of names takes longer than a frame.
  await untilPainted()
  for (let batch = waiting.shift(); batch; batch = waiting.shift()) {
    const { direction, isBulk, paths, ends } = batch
    // What was clicked on another server stays there.
    if (getRuntimeKey() !== runtimeKey) return
    try {
      await works[direction].run(directory, [...paths], isBulk)
    } catch (error) {
      toast.failure(translateNow(works[direction].failure), error)
    }
    for (const end of ends) end()
  }
}
