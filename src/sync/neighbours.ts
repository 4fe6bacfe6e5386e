import type { ConfigRecord } from '../runtime/opencode/conversion/convert-records'
import type { CatalogKind } from '../runtime/opencode/events'
import type { SessionRecord } from '../runtime/opencode/records'

export type SessionMutation = { type: 'upsert'; session: SessionRecord } | { type: 'remove'; sessionId: string }

/**
 * What the live copy asks of rooms that build on it, and tells them. They import this room, so it can't import them:
 * each enters its members here when its module loads. Nothing happens where nobody has entered.
 *
 * Who only wants to hear of something looks at event-followers.ts (single events, the stream's connection),
 * forget-session.ts (deleted sessions) and git-refresh.ts.
 */
export type SyncNeighbours = {
  // sessions/

  /** The records of all sessions, in every folder. */
  sessionIndex: {
    find(sessionID: string): SessionRecord | undefined
    applySessionMutations(mutations: SessionMutation[]): void
    subscribe(listener: () => void): () => void
    /** Events were missed: any record may be outdated. */
    reload(): void
    /** All active sessions of a folder, as soon as the whole server is listed. Null: that is not known. */
    findInFolder(directory: string): Promise<readonly SessionRecord[] | null>
  }
  /** The session that this window shows. */
  currentSession(): { sessionId: string; directory: string } | null
  /** The sessions of a folder were read: the session on screen may now learn where it belongs. */
  adoptAuthoritativeSessionDirectory(): void
  /** A side conversation is being made below this session: its fork comes as no news. */
  isCreatingSideConversation(parentID: string): boolean
  /** The session works in another folder from now on: moves what the two stores hold of it. */
  moveSessionBetweenDirectories(session: SessionRecord, from: string, to: string): void
  /** Where the session works; null when nobody knows. */
  getDirectoryForSession(sessionId: string): string | null
  /** Where the original of a folder lies: an isolated space has a copy of its project. */
  originalOfFolder(directory: string): string
  ensureChatDirectoriesLoaded(): Promise<unknown>
  isInChatDirectory(directory: string): boolean
  /** One of the worktrees of the projects in this window. */
  isProjectWorktree(directory: string): boolean

  // config/

  /** Whether OpenCode answers, as the whole window sees it. */
  openCodeConnection: {
    /** It has yet to answer for the first time in this window. */
    isStarting(): boolean
    waitForConnection(): Promise<unknown>
    markConnected(): void
    markDisconnected(): void
  }
  /** OpenCode's configuration of a folder was read. */
  publishDirectoryConfig(directory: string, config: ConfigRecord): void
  /** A catalogue changed at the server: reads it again for these folders. */
  refreshCatalogForScope(kind: CatalogKind, directories: string[]): Promise<unknown>

  // sidebar/

  /** The list beside the chat tells what this session waits for. */
  isListed(session: SessionRecord): boolean
}

const entered: Partial<SyncNeighbours> = {}

export function enterNeighbour<Name extends keyof SyncNeighbours>(name: Name, member: SyncNeighbours[Name]): void {
  entered[name] = member
}

export function neighbour<Name extends keyof SyncNeighbours>(name: Name): SyncNeighbours[Name] | undefined {
  return entered[name]
}
