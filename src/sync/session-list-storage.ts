import { z } from 'zod'
import { isRecord } from '../lib/is-record'
import { normalizePath } from '../lib/paths'
import { countStorageWrite, recordPersistedBytes } from '../lib/sync-counters'
import { readJson, readText, removeText, storedKeys, writeText } from '../runtime/browser-storage'
import { getRuntimeKey, onRuntimeEndpointWillChange } from '../runtime/endpoint'
import type { SessionRecord, VcsRecord } from '../runtime/opencode/records'
import { isVSCodeWebView } from '../runtime/platform'
import { registerPageHideFlush } from '../runtime/storage'
import { neighbour } from './neighbours'
import { compareByActivity, markAsStored } from './session-records'

// Session lists in local storage: a window shows them before its server has answered. All of it is a cache that the next
// complete listing replaces, so storage that fails costs only that first picture.

const version = 1
/** How many sessions of a list are kept: the largest number that the browser takes. */
const allowedCounts = [500, 200, 50]
/** UTF-16 units. Browsers give all of a server's pages some five million together. */
const longestText = 1_000_000
/** Of all folders' lists. What people typed and chose needs room, too. */
const longestDirectories = 2_000_000
/** Sessions at work change with every step of the agent, and each time all are written. A page that goes away writes at once. */
const flushDelay = 5_000

// ---- the sessions of all folders

const storedList = z.object({ version: z.literal(version), runtimeKey: z.string(), sessions: z.array(z.unknown()) })

/** The active sessions as they were at the last visit, without chats. Nothing at the first. */
export function readGlobalSessionsSnapshot(): SessionRecord[] | undefined {
  return isVSCodeWebView() ? [] : readList(snapshotKey(), isOutsideChats)
}

/** Takes the active sessions in the order in which they matter. */
export function writeGlobalSessionsSnapshot(sessions: readonly SessionRecord[]): void {
  if (!isVSCodeWebView()) queueWrite(snapshotKey(), sessions, isOutsideChats)
}

const isChat: Filter = ({ directory }) => neighbour('isInChatDirectory')?.(directory) === true
const isOutsideChats: Filter = (session) => session.time.archived === undefined && !isChat(session)

function snapshotKey(): string {
  return `mv.global-sessions.v${version}.${runtimePart()}`
}

// ---- chats without a project

export function readManagedChatSessions(): SessionRecord[] {
  return isVSCodeWebView() ? [] : (readList(managedChatsKey(), isChat) ?? [])
}

/** Not before it is known which sessions are chats: none of them would be. */
export function writeManagedChatSessions(sessions: readonly SessionRecord[]): void {
  if (!isVSCodeWebView()) queueWrite(managedChatsKey(), sessions, isChat)
}

function managedChatsKey(): string {
  return `mv.chat-sessions.v${version}.${runtimePart()}`
}

// ---- what is known of one folder

export type DirectoryCache = { vcs?: VcsRecord; sessions?: SessionRecord[] }

const storedVcs = z.object({ branch: z.string().optional() })

export function readDirectoryCache(directory: string): DirectoryCache {
  const vcs = storedVcs.safeParse(readJson(directoryKey(directory, 'vcs')))
  const sessions = readList(directoryKey(directory, 'sessions'))?.map(markAsStored)
  return { ...(vcs.success && { vcs: vcs.data }), ...(sessions && { sessions }) }
}

/** Without a value the entry is removed. */
export function writeDirectoryCache<Name extends keyof DirectoryCache>(directory: string, name: Name, value: DirectoryCache[Name]): void {
  const key = directoryKey(directory, name)
  if (Array.isArray(value) && value.length > 0) queueWrite(key, value)
  else if (Array.isArray(value)) storeEmptyList(key)
  else if (value) writeText(key, JSON.stringify(value))
  else forget(key)
}

const directoryPrefix = `mv.directory.v${version}.`

function directoryKey(directory: string, name: keyof DirectoryCache): string {
  return `${directoryPrefix}${runtimePart()}|${name}|${normalizePath(directory)}`
}

// ---- writes that wait

type Filter = (session: SessionRecord) => boolean
/** Lists are long and change often: they are gone through only when they are written. */
type PendingWrite = { runtimeKey: string; key: string; sessions: readonly SessionRecord[]; isWanted: Filter }
const anySession: Filter = () => true

const pendingWrites = new Map<string, PendingWrite>()
let flushTimer: ReturnType<typeof setTimeout> | undefined

function storeEmptyList(key: string): void {
  pendingWrites.delete(key)
  writeList({ runtimeKey: getRuntimeKey(), key, sessions: [], isWanted: anySession })
}

function queueWrite(key: string, sessions: readonly SessionRecord[], isWanted = anySession): void {
  const runtimeKey = getRuntimeKey()
  dropPendingWrites((write) => write.runtimeKey !== runtimeKey)
  pendingWrites.set(key, { runtimeKey, key, sessions, isWanted })
  flushTimer ??= setTimeout(flushPendingSessionWrites, flushDelay)
}

/** Happens by itself soon after a change and before the page goes away. */
export function flushPendingSessionWrites(): void {
  clearTimeout(flushTimer)
  flushTimer = undefined
  const writes = [...pendingWrites.values()]
  pendingWrites.clear()
  for (const write of writes) writeList(write)
}

function dropPendingWrites(isDropped: (write: PendingWrite) => boolean): void {
  for (const write of pendingWrites.values()) if (isDropped(write)) pendingWrites.delete(write.key)
  if (pendingWrites.size > 0) return
  clearTimeout(flushTimer)
  flushTimer = undefined
}

registerPageHideFlush(flushPendingSessionWrites)
globalThis.window?.addEventListener?.('morvalen:flush-persisted-state', flushPendingSessionWrites)
// The old server's lists are about to be emptied, and must not be stored so.
onRuntimeEndpointWillChange(({ previousRuntimeKey }) => {
  dropPendingWrites(({ runtimeKey }) => runtimeKey === previousRuntimeKey)
})

// ---- local storage

/** The first picture waits for hundreds of these: a schema would take longer to look at them than the browser to read them. */
function isStoredSession(value: unknown): value is SessionRecord {
  if (!isRecord(value) || !isRecord(value.time)) return false
  const { id, directory, projectID, title, time } = value
  const areTexts = [id, directory, projectID, title].every((text) => typeof text === 'string')
  return areTexts && id !== '' && [time.created, time.updated].every(Number.isFinite)
}

const noUsage = { cost: 0, tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } } }

/** Nothing when no list is stored. */
function readList(key: string, isWanted = anySession): SessionRecord[] | undefined {
  const pending = pendingWrites.get(key)
  if (pending) return newest(pending.sessions.filter(isWanted), allowedCounts[0]!)
  if (readText(key) === null) return undefined
  const stored = storedList.safeParse(readJson(key))
  if (!stored.success || stored.data.runtimeKey !== getRuntimeKey()) {
    removeText(key)
    return undefined
  }
  return stored.data.sessions
    .filter(isStoredSession)
    .filter(isWanted)
    .map((session) => ({ ...noUsage, ...session }))
}

function writeList({ runtimeKey, key, sessions, isWanted }: PendingWrite): void {
  const wanted = sessions.filter(isWanted)
  let hasMadeRoom = false
  if (key.startsWith(directoryPrefix) && readText(key) === null && measureDirectories() > longestDirectories) makeRoom(key)
  for (const count of allowedCounts) {
    const text = JSON.stringify({ version, runtimeKey, sessions: newest(wanted, count) })
    recordPersistedBytes(text)
    if (text.length > longestText) continue
    countStorageWrite()
    if (writeText(key, text)) return
    if (!hasMadeRoom) makeRoom(key)
    hasMadeRoom = true
  }
  removeText(key)
}

/** The sessions used last, in the order of the list. */
function newest(sessions: SessionRecord[], count: number): SessionRecord[] {
  if (sessions.length <= count) return sessions
  const kept = new Set([...sessions].sort(compareByActivity).slice(0, count))
  return sessions.filter((session) => kept.has(session))
}

function measureDirectories(): number {
  return storedKeys(directoryPrefix).reduce((length, key) => length + (readText(key)?.length ?? 0), 0)
}

/** Folders that were opened long ago leave their lists behind; those in use are soon written again. */
function makeRoom(key: string): void {
  for (const name of [key, ...storedKeys(directoryPrefix)]) removeText(name)
}

function forget(key: string): void {
  pendingWrites.delete(key)
  removeText(key)
}

/** Runtime keys may be addresses. */
function runtimePart(): string {
  return encodeURIComponent(getRuntimeKey() || 'local')
}
