import { directoryStatsSchema, fileLimits } from '../../contract/files'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { normalizeCandidatePath } from '../../lib/paths'
import { callServer } from '../call-server'
import { getRuntimeKey } from '../endpoint'

export type DirectoryAvailability = 'available' | 'missing' | 'unknown'

type Answer = (availability: DirectoryAvailability) => void
type Batch = { runtimeKey: string; waiting: Map<string, Answer[]> }

/** Rows that are drawn together ask together. */
const collectingTime = 10
/** Nobody is told when a folder comes back. */
const missingRecheck = 5_000

let openBatch: Batch | null = null

/** Whether a folder is still there. Never fails; "unknown" when the server doesn't say. */
export function getDirectoryAvailability(path: string | null | undefined): Promise<DirectoryAvailability> {
  const folder = normalizeCandidatePath(path)
  // An isolated space may only be stopped.
  if (!folder || spaceIdOfDirectory(folder)) return Promise.resolve('unknown')
  return new Promise((answer) => {
    const batch = openBatch ?? startBatch()
    batch.waiting.set(folder, [...(batch.waiting.get(folder) ?? []), answer])
  })
}

export async function probeDirectory(path: string | null | undefined): Promise<boolean> {
  return (await getDirectoryAvailability(path)) === 'available'
}

/**
 * Tells whether a folder is gone: now, whenever the user comes back to the window, and again and again while it is. An answer
 * that tells nothing changes nothing. Answers how to stop.
 */
export function followMissingFolder(path: string, tell: (isMissing: boolean) => void): () => void {
  const stopped = new AbortController()
  let isMissing = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = async () => {
    const availability = await getDirectoryAvailability(path)
    if (stopped.signal.aborted) return
    if (availability !== 'unknown') {
      isMissing = availability === 'missing'
      tell(isMissing)
    }
    clearTimeout(timer)
    if (isMissing) timer = setTimeout(() => void look(), missingRecheck)
  }
  void look()
  window.addEventListener('focus', () => void look(), stopped)
  return () => {
    stopped.abort()
    clearTimeout(timer)
  }
}

function startBatch(): Batch {
  const batch: Batch = { runtimeKey: getRuntimeKey(), waiting: new Map() }
  openBatch = batch
  setTimeout(() => void flushDirectoryAvailabilityBatch(batch), collectingTime)
  return batch
}

async function flushDirectoryAvailabilityBatch(batch: Batch): Promise<void> {
  openBatch = null
  const found = new Map<string, DirectoryAvailability>()
  // Paths of one server say nothing about another's disk.
  if (batch.runtimeKey === getRuntimeKey()) {
    const paths = [...batch.waiting.keys()]
    const chunks = []
    for (let from = 0; from < paths.length; from += fileLimits.directoryStatsPaths) {
      chunks.push(askFor(paths.slice(from, from + fileLimits.directoryStatsPaths), found))
    }
    await Promise.all(chunks)
  }
  for (const [path, answers] of batch.waiting) {
    for (const answer of answers) answer(found.get(path) ?? 'unknown')
  }
}

async function askFor(paths: string[], found: Map<string, DirectoryAvailability>): Promise<void> {
  try {
    const { results } = await callServer('/api/fs/directory-stats', directoryStatsSchema, { method: 'POST', body: { paths } })
    for (const { path, isDirectory, reason } of results) {
      const isGone = reason === 'not-found' || reason === 'not-directory'
      found.set(path, isDirectory ? 'available' : isGone ? 'missing' : 'unknown')
    }
  } catch {
    // These paths stay unknown.
  }
}
