/*
 * Asks for the repository of a project, turns the answer into sorted worktree records and
 * remembers it for 30 seconds by server and project. Callers who come during a reading share its
 * promise, unless the project was invalidated after it began. A reading also notes where a linked
 * project folder really lies and then wakes the listeners of the session store. Status changes
 * take a separate path: they go straight to the stores of lists, sessions and attachments and
 * leave the remembered answers as they are.
 */
import type { ProjectRepository, WorktreeEntry } from '../../contract/git'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { runtimeMemoryKey } from './persisted-worktrees'
import { noteRealFolder } from '../projects/real-folders'
import { useSessionUiStore } from '../session-ui-store'
import type { ProjectCheckouts, WorktreeMetadata, WorktreeRecord, WorktreeStatus } from './worktree-records'
import { useWorktreeAttachmentStore } from './worktree-attachment-store'
import { readRepository } from './read-repository'

// Which worktrees the projects have. Many views ask: they share one answer for a while.

const freshness = 30_000

/** Null: the folder lies in no repository. */
type Checkouts = ProjectCheckouts | null
/**
 * `at` is the time the answer arrived, not when it was asked for. Null checkouts are remembered
 * like any others, so a folder without a repository isn't asked about each time.
 */
type Discovery = { checkouts: Checkouts; at: number }

/** By server and project path. Raised generations make readings that are under way worthless. */
const known = new Map<string, Discovery>()
/**
 * The generation is the one at the start of the reading. Once the project's number has moved on,
 * new callers don't join it.
 */
const running = new Map<string, { generation: number; reading: Promise<Checkouts> }>()
/**
 * A missing entry counts as 0. Entries are never removed: starting over at 0 could make an old
 * reading look current again.
 */
const generations = new Map<string, number>()

/**
 * The server comes first, so equal paths on two servers stay apart. `/p` and `/p/` give the same
 * key.
 */
function keyOf(projectPath: string): string {
  return `${runtimeMemoryKey(getRuntimeKey())}\n${normalizePath(projectPath)}`
}

/** Whatever is known of the project's worktrees is outdated. */
export function invalidateWorktreeDiscovery(projectPath: string): void {
  const key = keyOf(projectPath)
  // From 0 to 1, say: a reading begun under 0 still answers those who wait for it, but its result
  // is not stored.
  generations.set(key, (generations.get(key) ?? 0) + 1)
  known.delete(key)
}

type Freshness = { force?: boolean }

/** The places of a project in the worktrees of its repository, by label. Its own checkout and the main one are none of them. */
export async function discoverProjectWorktrees(project: { path: string }, options?: Freshness): Promise<readonly WorktreeRecord[]> {
  return (await discoverProjectCheckouts(project, options))?.worktrees ?? []
}

/** Rejects when git can't be asked. `force`: nothing older than this call will do. */
export function discoverProjectCheckouts(project: { path: string }, { force = false }: Freshness = {}): Promise<Checkouts> {
  // Taken once, before anything is awaited: if the server is switched meanwhile, the answer is
  // still stored under the one that was asked.
  const key = keyOf(project.path)
  // Read before the invalidation below deletes it, because a failed forced reading puts it back.
  const before = known.get(key)
  if (force) invalidateWorktreeDiscovery(project.path)
  else if (before && Date.now() - before.at < freshness) return Promise.resolve(before.checkouts)
  // Must follow the invalidation: a forced call belongs to the generation it has just raised, so
  // it finds no reading to share. Later calls without `force` may join it.
  const generation = generations.get(key) ?? 0
  const isCurrent = () => (generations.get(key) ?? 0) === generation
  const shared = running.get(key)
  if (shared?.generation === generation) return shared.reading

  const reading = readRepository(normalizePath(project.path))
    .then(
      ({ repository, realFolder }) => {
        const checkouts = repository ? describeCheckouts(repository, normalizePath(project.path)) : null
        if (isCurrent()) known.set(key, { checkouts, at: Date.now() })
        // `noteRealFolder` is told no server. After a switch the link would be noted for the wrong
        // one, so the key is worked out again and compared.
        const isSameServer = key === keyOf(project.path)
        if (realFolder && isSameServer && noteRealFolder(project.path, realFolder)) {
          // Whoever shows which project a folder belongs to listens to these lists.
          const { availableWorktreesByProject, setAvailableWorktrees } = useSessionUiStore.getState()
          // The content is the same; the new map is what makes the store's listeners look again.
          setAvailableWorktrees(new Map(availableWorktreesByProject))
        }
        return checkouts
      },
      (error: unknown) => {
        // Only a forced call has deleted the old answer, so only that one restores it, and not
        // over a newer answer or a later invalidation. It keeps its old time: an answer 10 seconds
        // old serves for 20 more.
        if (force && before && isCurrent() && !known.has(key)) known.set(key, before)
        throw error
      },
    )
    .finally(() => {
      // A newer reading may have taken the place under this key, and that one has to stay.
      if (running.get(key)?.reading === reading) running.delete(key)
    })
  running.set(key, { generation, reading })
  return reading
}

/**
 * Turns git's list into the view from one project. Without an entry marked as its own,
 * `worktreeRoot` stands in for root and folder; an own entry with an empty folder also gets
 * `worktreeRoot` as its folder.
 */
function describeCheckouts(
  { projectDirectory, worktreeRoot, worktrees }: NonNullable<ProjectRepository['repository']>,
  project: string,
): ProjectCheckouts {
  const repository = normalizePath(projectDirectory)
  const own = worktrees.find(({ isOwn }) => isOwn)
  const sortKey = ({ label, branch, path }: WorktreeRecord) => (label || branch || path).toLowerCase()
  return {
    repository,
    root: normalizePath(own?.path ?? worktreeRoot),
    folder: normalizePath(own?.folder || worktreeRoot),
    folderInMain: normalizePath(worktrees.find(({ isMain }) => isMain)?.folder ?? projectDirectory),
    worktrees: worktrees
      .filter(({ path, isOwn, isMain }) => path.trim() && !isOwn && !isMain)
      .map((entry) => toWorktreeRecord(entry, repository, project))
      .sort((one, other) => sortKey(one).localeCompare(sortKey(other))),
  }
}

function toWorktreeRecord(entry: WorktreeEntry, projectDirectory: string, project: string): WorktreeRecord {
  const path = normalizePath(entry.path)
  // `refs/heads/feature/x` becomes `feature/x`. An empty branch leaves the name as the label, and
  // an empty name becomes the last part of the path.
  const branch = entry.branch.replace(/^refs\/heads\//, '').trim()
  const name = entry.name.trim() || pathBaseName(path)
  const { worktreeStatus, headState, worktreeSource, isForFolder, isBeingSetUp, provenance } = entry
  return {
    source: 'sdk',
    name,
    path,
    projectDirectory,
    branch,
    label: branch || name,
    worktreeRoot: normalizePath(entry.worktreeRoot) || path,
    folder: normalizePath(entry.folder),
    worktreeStatus,
    headState,
    worktreeSource,
    ...(isForFolder && { madeFor: project }),
    ...(isBeingSetUp && { isBeingSetUp }),
    ...(provenance && { provenance }),
  }
}

// ---- what is shown of them

/** Wherever the worktree shows: in the lists, and on the sessions that work in it. */
export function setWorktreeStatus(worktreePath: string, worktreeStatus: WorktreeStatus): void {
  const path = normalizePath(worktreePath)
  if (!path) return
  // A worktree that already has the status is not concerned, so a repeated call writes to no
  // store.
  const isConcerned = (worktree: WorktreeMetadata) => normalizePath(worktree.path) === path && worktree.worktreeStatus !== worktreeStatus
  const { availableWorktreesByProject, worktreeMetadata, setAvailableWorktrees } = useSessionUiStore.getState()
  if ([...availableWorktreesByProject.values()].some((list) => list.some(isConcerned))) {
    setAvailableWorktrees(
      new Map(
        [...availableWorktreesByProject].map(([project, list]) => {
          const changed = list.map((worktree) => (isConcerned(worktree) ? { ...worktree, worktreeStatus } : worktree))
          // Lists without the worktree keep their identity, and so do the other records of a
          // changed list.
          return [project, list.some(isConcerned) ? changed : list]
        }),
      ),
    )
  }

  const concerned = [...worktreeMetadata].filter(([, metadata]) => isConcerned(metadata))
  if (concerned.length === 0) return
  const changed = new Map(worktreeMetadata)
  for (const [sessionId, metadata] of concerned) changed.set(sessionId, { ...metadata, worktreeStatus })
  useSessionUiStore.setState({ worktreeMetadata: changed })
  const { getAttachment, setAttachment } = useWorktreeAttachmentStore.getState()
  // Attachments keep a status of their own, so it is compared again here. Only sessions whose
  // metadata has just changed are visited.
  for (const [sessionId] of concerned) {
    const attachment = getAttachment(sessionId)
    if (attachment && attachment.worktreeStatus !== worktreeStatus) setAttachment(sessionId, { ...attachment, worktreeStatus })
  }
}
