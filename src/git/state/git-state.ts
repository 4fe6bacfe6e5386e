import type { ChangedFile, GitStatus } from '../../contract/git'
import { hasSameItems } from '../../lib/collections'
import { compareNames } from '../../lib/compare-names'
import { normalizePath } from '../../lib/paths'
import { pause } from '../../lib/pause'
import { ServerCallError } from '../../runtime/call-server'
import { changingWindow } from '../../runtime/changing-window'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { onGitRefreshHint, requestGitRefresh } from '../../sync/events/git-refresh'
import { untilPainted } from '../../ui/after-paint'
import { getGitBranches } from '../api/branches-api'
import { onGitMutation } from '../api/change-repository'
import { getChangedLines } from '../api/changes-api'
import { getGitStatus } from '../api/repository-api'
import { moveFiles, type MoveDirection } from '../changes/moved-files'
import { getRepositoryIdentity } from '../identities/identities-api'
import { useGitStore, type GitDirectoryState } from './git-store'
import { findNestedRepositories } from './nested-repositories'
import { isBeingMade, isConcerned, refreshGitState } from './read-branch'
import { beginReading, outdatedSince, outdateReadings, type Reading } from './readings'

// Keeps the git store up to date for the git panel. Nothing here rejects: what can't be read stays as it was last known.

// ---- what was just staged

type Move = { paths: ReadonlySet<string>; direction: MoveDirection; endedAt: number }

/** What git said last, without the moves it is still at. */
const told = new Map<string, GitStatus | undefined>()
const moves = new Map<string, readonly Move[]>()

/** Shows the files as staged or unstaged at once. Call the answer when git has done it, or refused: what is read from then on tells. */
export function showMovedFiles(path: string, paths: Iterable<string>, direction: MoveDirection): () => void {
  const directory = normalizePath(path)
  const move: Move = { paths: new Set(paths), direction, endedAt: Infinity }
  const runtime = captureRuntime()
  moves.set(directory, [...(moves.get(directory) ?? []), move])
  useGitStore.getState().changeDirectory(directory, shownStatus(directory))
  return () => {
    if (runtime.isCurrent()) move.endedAt = outdatedSince(directory)
  }
}

function storeStatus(directory: string, { pick, beganAt }: Reading, answer: GitDirectoryState): void {
  const news = pick(answer)
  if ('status' in news) {
    told.set(directory, news.status && { ...news.status, files: keepFiles(told.get(directory)?.files ?? [], news.status.files) })
    moves.set(
      directory,
      (moves.get(directory) ?? []).filter(({ endedAt }) => endedAt > beganAt),
    )
  }
  useGitStore.getState().changeDirectory(directory, { ...news, ...shownStatus(directory) })
}

/** Rows of files that didn't change are not drawn again. Both lists are in the same order. */
function keepFiles(known: ChangedFile[], next: ChangedFile[]): ChangedFile[] {
  let at = 0
  const kept = next.map((file) => {
    while (known[at] && known[at]!.path !== file.path && compareNames(known[at]!.path, file.path) < 0) at += 1
    const former = known[at]
    if (former?.path !== file.path) return file
    at += 1
    return isSameFile(former, file) ? former : file
  })
  return hasSameItems(known, kept) ? known : kept
}

/** By name: there may be thousands, every few seconds. */
function isSameFile(one: ChangedFile, other: ChangedFile): boolean {
  return (
    one.index === other.index &&
    one.working_dir === other.working_dir &&
    one.from === other.from &&
    one.nested === other.nested &&
    one.isEmpty === other.isEmpty &&
    one.missingIn === other.missingIn
  )
}

function shownStatus(directory: string): Pick<GitDirectoryState, 'status'> {
  const status = told.get(directory)
  const waiting = moves.get(directory) ?? []
  return { status: status && waiting.reduce((shown, { paths, direction }) => moveFiles(shown, paths, direction), status) }
}

// ---- reading

type Run = { promise: Promise<void>; next?: Promise<void> }
const runs = new Map<string, Run>()

/** Answers when it has run once from the beginning after this call. Many calls during one run have one more run in common. */
function runAfresh(key: string, read: () => Promise<void>): Promise<void> {
  const running = runs.get(key)
  if (running) return (running.next ??= running.promise.then(() => runAfresh(key, read)))
  const run: Run = { promise: read().finally(() => runs.get(key) === run && runs.delete(key)) }
  runs.set(key, run)
  return run.promise
}

/** By folder, the last count of changed lines. */
const counts = new Map<string, Promise<void>>()

/** Answers when the changed lines of the last status are counted, too. */
export async function untilCounted(path: string): Promise<void> {
  await counts.get(normalizePath(path))
}

/** Reads the changed files, and then their changed lines if somebody shows them. */
export function fetchStatus(path: string): Promise<void> {
  const directory = normalizePath(path)
  if (!directory || isBeingMade(directory)) return Promise.resolve()
  return runAfresh(`status\n${directory}`, async () => {
    const isRepository = () => useGitStore.getState().directories.get(directory)?.isGitRepo
    if (!isRepository()) await refreshGitState(directory)
    if (!isRepository()) return
    await readStatus(directory)
    // While git is at work the next status follows soon, and files that are being written can't be compared.
    const isAtWork = moves.get(directory)?.some(({ endedAt }) => endedAt === Infinity)
    if (!isAtWork && isRepositoryShown(directory))
      counts.set(
        directory,
        untilPainted().then(() => fetchChangedLines(directory)),
      )
  })
}

/** The next call then begins a new one. For a reading that may never end, as from a disk that is gone. */
export function forgetStatusReading(path: string): void {
  runs.delete(`status\n${normalizePath(path)}`)
}

async function readStatus(directory: string): Promise<void> {
  const reading = beginReading(directory)
  try {
    const status = await getGitStatus(directory)
    storeStatus(directory, reading, { isGitRepo: true, branch: status.current, status, isBare: undefined, statusError: undefined })
  } catch (error) {
    const code = error instanceof ServerCallError ? error.code : undefined
    const gone = { branch: undefined, status: undefined }
    if (code === 'NOT_A_REPOSITORY') storeStatus(directory, reading, { ...gone, isGitRepo: false, statusError: undefined })
    // There is nothing left to commit.
    else if (code === 'space_not_found') storeStatus(directory, reading, { ...gone, statusError: explainFailure(error) })
    else reading.store({ ...(code === 'bare-repository' && { isBare: true }), statusError: explainFailure(error) })
    // Its worktrees are shown instead, and a new one may have been made in there.
    if (code === 'bare-repository') await findNestedRepositories(directory).catch(() => {})
  }
}

function fetchChangedLines(directory: string): Promise<void> {
  return runAfresh(`lines\n${directory}`, async () => {
    const { status, countedVersion } = useGitStore.getState().directories.get(directory) ?? {}
    const version = status?.linesVersion
    // To compare all files takes many times as long as to look whether they have changed.
    if (version && version === countedVersion) return
    const reading = beginReading(directory)
    // A file without its numbers is no failure.
    const changedLines = await getChangedLines(directory).catch(() => null)
    if (changedLines) reading.store({ changedLines, countedVersion: version })
  })
}

export function fetchBranches(path: string): Promise<void> {
  const directory = normalizePath(path)
  return runAfresh(`branches\n${directory}`, async () => {
    const reading = beginReading(directory)
    try {
      reading.store({ branches: await getGitBranches(directory), branchesError: undefined })
    } catch (error) {
      reading.store({ branchesError: explainFailure(error) })
    }
  })
}

export function fetchIdentity(path: string): Promise<void> {
  const directory = normalizePath(path)
  return runAfresh(`identity\n${directory}`, async () => {
    const reading = beginReading(directory)
    const identity = await getRepositoryIdentity(directory).catch(() => null)
    if (identity) reading.store({ identity })
  })
}

// ---- when to read again

type Watcher = { showsLines: boolean }

/** Who shows the status of a folder. Nothing is read for those that nobody sees. */
const watchers = new Map<string, readonly Watcher[]>()

/** Reads the status whenever something has changed it here, until the answer is called. */
export function watchStatus(path: string, watcher: Watcher): () => void {
  const directory = normalizePath(path)
  watchers.set(directory, [...(watchers.get(directory) ?? []), watcher])
  return () =>
    void watchers.set(
      directory,
      (watchers.get(directory) ?? []).filter((other) => other !== watcher),
    )
}

/** Whether a view is on screen that reads the folder's status with its lines. */
export function isRepositoryShown(path: string): boolean {
  return watchers.get(normalizePath(path))?.some(({ showsLines }) => showsLines) ?? false
}

function readWatched(directory: string): Promise<void> | null {
  return watchers.get(directory)?.length ? fetchStatus(directory) : null
}

/** Reads again whatever is known of the folder, and what is being read: that answer doesn't count any more. */
async function refreshRepository(directory: string): Promise<void> {
  const known = useGitStore.getState().directories.get(directory)
  await Promise.all([
    readWatched(directory) ?? refreshGitState(directory),
    (known?.branches || runs.has(`branches\n${directory}`)) && fetchBranches(directory),
    (known?.identity || runs.has(`identity\n${directory}`)) && fetchIdentity(directory),
  ])
}

/** By folder, what is read after the last change that was made here. */
const refreshes = new Map<string, Promise<void>>()

onGitMutation((path) => {
  const directory = normalizePath(path)
  outdateReadings(directory)
  refreshes.set(directory, refreshRepository(directory))
})

/** In milliseconds. */
const longestWait = 10_000

/** Answers when the store knows what the last change has left. Nobody waits for ever for a disk that doesn't answer. */
export async function untilRefreshed(path: string): Promise<void> {
  await Promise.race([refreshes.get(normalizePath(path)), pause(longestWait)])
}

onGitRefreshHint(({ directory: changed }) => {
  for (const directory of useGitStore.getState().directories.keys()) if (isConcerned(directory, changed)) void readWatched(directory)
})

// Somebody has switched in a terminal: the files there are those of another branch.
useGitStore.subscribe(({ directories }, former) => {
  for (const [directory, { branch, status }] of directories) {
    if (branch && branch !== former.directories.get(directory)?.branch && status && branch !== status.current) void readWatched(directory)
  }
})

// Another window has changed something, perhaps on another device. Nothing is read where nobody shows it.
subscribeAppEvents((event) => {
  if (event.type !== 'repository-changed' || event.by === changingWindow) return
  const isShown = [...watchers].some(([directory, { length }]) => length > 0 && isConcerned(directory, event.directory))
  if (isShown) requestGitRefresh({ directory: event.directory })
})

// While the server was out of reach nobody told of changes, and nothing could be read.
followStream((change) => {
  if (change.type === 'connected' && change.eventsMissed) for (const directory of watchers.keys()) void readWatched(directory)
})

registerRuntimeReset('caches', () => {
  for (const known of [told, moves, runs, counts, refreshes]) known.clear()
})
