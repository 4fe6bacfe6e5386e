import { isPathWithin, normalizeCandidatePath } from '../../lib/paths'
import { getGlobalSessionIndex } from '../../sync/global-session-index'
import { useGlobalSessions } from '../lists/global-sessions'
import { runtimeMemoryKey } from '../worktrees/persisted-worktrees'
import { getRememberedSessionDirectory, readRuntimeMemory } from '../session-memory'
import { resolveSessionDirectory } from '../../sync/session-records'
import { type SessionUiState, useSessionUiStore } from '../session-ui-store'
import { folderInWorktree, type WorktreeMetadata } from '../worktrees/worktree-records'
import { useWorktreeAttachmentStore, worktreeAttachmentDirectory } from '../worktrees/worktree-attachment-store'

/** Who may say where a session lives, the most reliable first. */
const sourceOrder = [
  /** OpenCode's record. */
  'authoritative',
  /** The worktree that the session is tied to. */
  'attachment',
  'worktreeMetadata',
  /** The folder that was chosen with the session. */
  'selected',
  'remembered',
] as const

export type SessionDirectorySource = (typeof sourceOrder)[number]
export type SessionDirectorySources = Partial<Record<SessionDirectorySource, string | null>>

type NamedDirectory = { source: SessionDirectorySource; directory: string }
export type SessionDirectoryResolution = {
  directory: string | null
  source: SessionDirectorySource | null
  /** A less reliable source that says something else. */
  conflict?: NamedDirectory
}

export function listSessionDirectorySources(sources: SessionDirectorySources): NamedDirectory[] {
  return sourceOrder.flatMap((source) => {
    const directory = normalizeCandidatePath(sources[source])
    return directory ? { source, directory } : []
  })
}

export function resolveSessionDirectoryFromSources(sources: SessionDirectorySources): SessionDirectoryResolution {
  const [chosen, ...others] = listSessionDirectorySources(sources)
  if (!chosen) return { directory: null, source: null }
  const conflict = others.find(({ directory }) => directory !== chosen.directory)
  return { ...chosen, ...(conflict && { conflict }) }
}

/** The folder of the session as OpenCode has it, if any list of this window names it. */
export function getAuthoritativeSessionDirectory(sessionId: string): string | null {
  const live = getGlobalSessionIndex()
  const record = live.sessions.get(sessionId) ?? useGlobalSessions.getState().entityById.get(sessionId)
  return (record && resolveSessionDirectory(record)) ?? live.directories.get(sessionId) ?? null
}

/**
 * The worktree that this window has tied a session to. That counts only as long as the session works there: another device or the agent
 * may have moved it.
 */
export function worktreeTieOf(
  { id, directory }: { id: string; directory?: string | null },
  { worktreeMetadata }: Pick<SessionUiState, 'worktreeMetadata'> = useSessionUiStore.getState(),
): WorktreeMetadata | undefined {
  const tie = worktreeMetadata.get(id)
  return tie && directory && !isPathWithin(directory, tie.path) ? undefined : tie
}

export function collectSessionDirectorySources(sessionId: string, selected: string | null = null): SessionDirectorySources {
  const memory = readRuntimeMemory()
  const tie = useSessionUiStore.getState().worktreeMetadata.get(sessionId)
  return {
    authoritative: getAuthoritativeSessionDirectory(sessionId),
    attachment: worktreeAttachmentDirectory(useWorktreeAttachmentStore.getState().getAttachment(sessionId)),
    worktreeMetadata: tie && folderInWorktree(tie),
    selected: unconfirmedSession === sessionId ? null : selected,
    remembered: memory?.sessionId === sessionId ? memory.directory : null,
  }
}

/** `selected`: the folder in which the caller shows the session. */
export function findSessionDirectory(sessionId: string, selected: string | null = null): string | null {
  const resolution = resolveSessionDirectoryFromSources(collectSessionDirectorySources(sessionId, selected))
  if (resolution.conflict) warnOnce(sessionId, resolution)
  return resolution.directory
}

/** Where the session works; null when nobody knows. */
export function getDirectoryForSession(sessionId: string): string | null {
  const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
  const directory = findSessionDirectory(sessionId, sessionId === currentSessionId ? currentSessionDirectory : null)
  return directory ?? getRememberedSessionDirectory(sessionId).persisted
}

// ---- sources that disagree

const warnings = new Set<string>()
const keptWarnings = 200

function warnOnce(sessionId: string, { source, directory, conflict }: SessionDirectoryResolution): void {
  const key = JSON.stringify([runtimeMemoryKey(), sessionId, directory, conflict?.source, conflict?.directory])
  if (warnings.has(key)) return
  if (warnings.size >= keptWarnings) warnings.clear()
  warnings.add(key)
  console.warn(
    '[session-directory] session directory sources disagree; using the higher-authority one. ' +
      'Run __opencodeDebug.diagnoseSessionDirectory() for the full picture.',
    { sessionId, using: source, directory, conflictingSource: conflict?.source, conflictingDirectory: conflict?.directory },
  )
}

// ---- a session that was opened before anybody knew its folder

/** Shown in the folder that happened to be current: that folder says nothing about the session. */
let unconfirmedSession: string | null = null

export function getUnconfirmedSession(): string | null {
  return unconfirmedSession
}

/** The session on screen was opened by a link, and nobody has said yet where it works: the window's folder is not its own. */
export function isSessionUnplaced(): boolean {
  const { currentSessionId } = useSessionUiStore.getState()
  return currentSessionId !== null && currentSessionId === unconfirmedSession
}

export function setUnconfirmedSession(sessionId: string | null): void {
  unconfirmedSession = sessionId
}
