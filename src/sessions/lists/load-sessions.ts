import { fewAtATime } from '../../lib/in-turn'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import type { SessionRecord } from '../../runtime/opencode/records'
import type { ListedSpace } from '../../runtime/opencode/sessions'
import { awaitStartTurn, endStartStep } from '../../runtime/start-order'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { listAllSessionPages, stripRevertSnapshot } from '../../sync/directories/session-pages'
import { updateSidebarRanksFromActivity } from '../../sync/activity/sidebar-order-store'
import { ensureChatDirectoriesLoaded, getChatDirectoryRoot } from '../directories/chat-directories'
import { useGlobalSessions } from './global-sessions'
import { writeGlobalSessionsSnapshot, writeManagedChatSessions } from '../../sync/session-list-storage'
import { addMissingSessions, mergeListing, protectMutatedSessions, type SessionLists, splitSessions } from './session-lists'
import { resolveSessionDirectory } from '../../sync/session-records'

const pageSize = 500
/** For folders that are listed, over all refreshes. */
const inTurn = fewAtATime(2)
const noLists: SessionLists = { activeSessions: [], archivedSessions: [] }

/** Raised with every change of the server: what was asked of the old one no longer counts. */
let generation = 0
let runningLoad: Promise<SessionLists> | null = null

registerRuntimeReset('caches', () => {
  generation += 1
  runningLoad = null
})

function currentLists(): SessionLists {
  const { activeSessions, archivedSessions } = useGlobalSessions.getState()
  return { activeSessions, archivedSessions }
}

// ---- everything

/**
 * Lists all sessions of the server into the global list; answers it as it then stands. Never rejects. `fallback` are
 * sessions that the caller knows, for the case that the server doesn't answer.
 */
export function loadSessions(fallback: readonly SessionRecord[] = []): Promise<SessionLists> {
  if (runningLoad) return runningLoad
  const load = listEverything(fallback).finally(() => {
    if (runningLoad === load) runningLoad = null
  })
  runningLoad = load
  return load
}

/** The active sessions of a folder, once all of the server are listed. Null when that fails. */
export async function findListedSessions(directory: string): Promise<readonly SessionRecord[] | null> {
  if (!runningLoad && useGlobalSessions.getState().status !== 'ready') void loadSessions()
  // A reload may follow on a load whose answer is outdated.
  while (runningLoad) await runningLoad
  const { status, sessionsByDirectory } = useGlobalSessions.getState()
  return status === 'ready' ? (sessionsByDirectory.get(normalizePath(directory)) ?? []) : null
}

/** Events were missed: what a load that is under way reads may be outdated already. */
export function reloadSessions(): void {
  const running = runningLoad
  if (running) void running.then(() => loadSessions())
  else void loadSessions()
}

async function listEverything(fallback: readonly SessionRecord[]): Promise<SessionLists> {
  const started = generation
  const store = useGlobalSessions.getState()
  const { mutationRevision } = store
  const protect = (lists: SessionLists) => protectMutatedSessions(useGlobalSessions.getState(), lists, mutationRevision)
  useGlobalSessions.setState({ status: 'loading' })
  try {
    await ensureChatDirectoriesLoaded()
  } catch {
    if (started !== generation) return noLists
    store.setSessionLists(currentLists(), 'error')
    return currentLists()
  }
  if (started !== generation) return noLists
  store.rehydrateManagedChatSessions()
  await awaitStartTurn('lists')
  if (started !== generation) return noLists

  try {
    let spaces: ListedSpace[] = []
    let isFirstPage = true
    const listed = await listAllSessionPages((options) => opencodeClient.listSessionsPage(options), {
      pageSize,
      onSpaces: (reported) => {
        spaces = reported ?? []
      },
      // The newest sessions show at once, however many follow.
      onPage: (sessions) => {
        if (!isFirstPage || started !== generation) return
        isFirstPage = false
        store.setSessionLists(protect(mergeListing(useGlobalSessions.getState(), sessions, () => true)))
        endStartStep('lists')
      },
    })
    if (started !== generation) return noLists
    const isUnlisted = (session: SessionRecord) => {
      return spaces.some(({ state, directory }) => state === 'stale' && isPathWithin(session.directory, directory))
    }
    store.setSessionLists(protect(mergeListing(useGlobalSessions.getState(), listed, isUnlisted)), 'ready')
    updateSidebarRanksFromActivity(splitSessions(listed).activeSessions)
  } catch (error) {
    if (started !== generation) return noLists
    console.error('[GlobalSessions] Failed to load sessions, using fallback snapshot:', error)
    store.setSessionLists(protect(addMissingSessions(currentLists(), fallback)), 'error')
  }
  endStartStep('lists')
  return currentLists()
}

/** Finds sessions that were made without an event, as other programs do. Never rejects. */
export async function loadNewestSessions(): Promise<void> {
  const started = generation
  const { mutationRevision } = useGlobalSessions.getState()
  const page = await opencodeClient.listSessionsPage({ global: true }).catch(() => null)
  if (!page || started !== generation) return
  const state = useGlobalSessions.getState()
  const lists = mergeListing(state, page.sessions.map(stripRevertSnapshot), () => true)
  state.setSessionLists(protectMutatedSessions(state, lists, mutationRevision))
}

// ---- some folders

/** Lists the sessions of these folders again. `extra` are sessions that the caller knows and the listing may lack. */
export async function refreshSessionsForDirectories(
  directories: readonly string[],
  extra: readonly SessionRecord[] = [],
): Promise<SessionLists> {
  const wanted = [...new Set(directories.map(normalizePath).filter(Boolean))]
  if (wanted.length === 0) return currentLists()
  const started = generation
  const { mutationRevision, rehydrateManagedChatSessions, setSessionLists } = useGlobalSessions.getState()
  try {
    await ensureChatDirectoriesLoaded()
  } catch {
    return currentLists()
  }
  if (started !== generation) return currentLists()
  rehydrateManagedChatSessions()

  const { sessions, directories: listed, failures } = await listSessionsOfDirectories(wanted)
  if (started !== generation) return currentLists()
  if (failures.length > 0) console.error('[GlobalSessions] Failed to refresh sessions for some directories:', failures[0])

  const state = useGlobalSessions.getState()
  const lists = mergeListing(state, sessions, (held) => {
    const directory = resolveSessionDirectory(held)
    return directory === null || !listed.includes(directory)
  })
  setSessionLists(protectMutatedSessions(state, addMissingSessions(lists, extra), mutationRevision))
  const { entityById } = useGlobalSessions.getState()
  updateSidebarRanksFromActivity(splitSessions(sessions.flatMap(({ id }) => entityById.get(id) ?? [])).activeSessions)
  return currentLists()
}

type DirectoryListing = { sessions: SessionRecord[]; directories: string[]; failures: unknown[] }

/** Lists each folder completely, the current one first. `directories` are those that answered. */
async function listSessionsOfDirectories(directories: readonly string[]): Promise<DirectoryListing> {
  const current = normalizePath(opencodeClient.getDirectory())
  const ordered = [...directories].sort((one, other) => {
    return Number(other === current) - Number(one === current) || one.localeCompare(other)
  })
  const answer: DirectoryListing = { sessions: [], directories: [], failures: [] }
  const started = generation
  await Promise.all(
    ordered.map((directory) =>
      inTurn(async () => {
        if (started !== generation) return
        try {
          const list = (options: Parameters<typeof opencodeClient.listSessionsPage>[0]) => opencodeClient.listSessionsPage(options)
          answer.sessions.push(...(await listAllSessionPages(list, { directory, pageSize })))
          answer.directories.push(directory)
        } catch (error) {
          answer.failures.push(error)
        }
      }),
    ),
  )
  return answer
}

// ---- for the next visit

/** Lists that were never complete would take the place of better ones. */
useGlobalSessions.subscribe((state, previous) => {
  // The first page may have brought them all: the end of the listing then changes nothing but `hasLoaded`.
  const isSame = state.activeSessions === previous.activeSessions && state.hasLoaded === previous.hasLoaded
  if (!state.hasLoaded || isSame) return
  writeGlobalSessionsSnapshot(state.activeSessions)
  if (getChatDirectoryRoot() !== null) writeManagedChatSessions(state.activeSessions)
})
