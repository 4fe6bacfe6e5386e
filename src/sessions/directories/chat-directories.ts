import { chatsProjectId } from '../../contract/projects'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { randomId } from '../../lib/random-id'
import { getRuntimeApis } from '../../runtime/apis'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isFileSystemError } from '../../runtime/files/files-api'
import { serverFolders } from '../../runtime/files/server-folders'
import { captureRuntime, runtimeChangedError } from '../../runtime/runtime-guard'

// Chats that belong to no project work in a folder of their own on the server, below a chats root.

export { chatsProjectId }

export type ChatDirectoryRoots = {
  /** Where new chats go. */
  configured: string
  /** Where chats went before the server had a folder for them; empty when no home folder is known. */
  legacy: string
  /** The same two with links resolved. */
  canonicalConfigured: string
  canonicalLegacy: string
}

/** `found` is what `chatDirectoryRootOf` answered: thousands of sessions share a few folders, and every list asks about each. */
type KnownRoots = ChatDirectoryRoots & { found: Map<string, string | null> }

const knownRoots = new Map<string, KnownRoots>()
const resolutions = new Map<string, Promise<ChatDirectoryRoots>>()
const listeners = new Set<() => void>()

// ---- the roots

/** Asks each server once; after a failure the next call asks again. */
function resolveChatRoots(): Promise<ChatDirectoryRoots> {
  const runtimeKey = getRuntimeKey()
  const running = resolutions.get(runtimeKey)
  if (running) return running
  const resolution = readChatRoots().then(
    (roots) => {
      knownRoots.set(runtimeKey, { ...roots, found: new Map() })
      for (const listener of listeners) listener()
      return roots
    },
    (error: unknown) => {
      resolutions.delete(runtimeKey)
      throw error
    },
  )
  resolutions.set(runtimeKey, resolution)
  return resolution
}

async function readChatRoots(): Promise<ChatDirectoryRoots> {
  const info = await serverFolders.getHomeInfo()
  const legacy = legacyRoot(info.home)
  const configured = normalizePath(info.chatsRoot) || legacy
  if (!configured) throw new Error('Unable to resolve chat directories')
  return {
    configured,
    legacy,
    canonicalConfigured: normalizePath(info.canonicalChatsRoot) || configured,
    canonicalLegacy: normalizePath(info.canonicalLegacyChatsRoot) || legacy,
  }
}

function legacyRoot(home: string): string {
  const folder = normalizePath(home)
  // A server without a user of its own may have "/" as its home.
  return folder ? `${folder.replace(/\/$/, '')}/.config/morvalen/chats` : ''
}

export async function ensureChatDirectoriesLoaded(): Promise<void> {
  await resolveChatRoots()
}

export function preloadChatDirectories(): void {
  resolveChatRoots().catch(() => {})
}

/** Null as long as the server has not been asked. */
export function getChatDirectoryRoot(): string | null {
  return knownRoots.get(getRuntimeKey())?.configured ?? null
}

/** Told whenever the roots of a server become known. */
export function subscribeChatDirectories(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

// ---- telling chats from projects

/** The root that holds the path; null outside of chats, and as long as the roots aren't known. */
export function chatDirectoryRootOf(path: string | null | undefined): string | null {
  const roots = knownRoots.get(getRuntimeKey())
  if (!roots || !path) return null
  const known = roots.found.get(path)
  if (known !== undefined) return known
  const root = findRoot(path, roots)
  roots.found.set(path, root)
  return root
}

function findRoot(path: string, { configured, legacy, canonicalConfigured, canonicalLegacy }: ChatDirectoryRoots): string | null {
  if (isInside(path, configured) || isInside(path, canonicalConfigured)) return configured
  return isInside(path, legacy) || isInside(path, canonicalLegacy) ? legacy : null
}

export function isInChatDirectory(path: string | null | undefined): boolean {
  return chatDirectoryRootOf(path) !== null
}

/** As `isInChatDirectory`; knows the old root also before the server was asked. */
export function isChatDirectoryPath(path: string | null | undefined, home: string | null | undefined): boolean {
  return isInChatDirectory(path) || isInside(path, legacyRoot(home ?? ''))
}

/** A path that climbs is inside nothing, wherever it ends. */
function isInside(path: string | null | undefined, root: string): boolean {
  return (
    isPathWithin(path, root) &&
    !normalizePath(path)
      .split('/')
      .some((segment) => segment === '.' || segment === '..')
  )
}

// ---- making and deleting them

/** Makes the folder of a new chat and answers its path. */
export async function prepareChatDirectory(date = new Date()): Promise<string> {
  const runtime = captureRuntime()
  const { configured } = await resolveChatRoots()
  if (!runtime.isCurrent()) throw runtimeChangedError('Runtime changed while preparing chat directory')
  const path = `${configured}/${localDay(date)}/session-${randomId()}`
  const { success } = await getRuntimeApis()!.files!.createDirectory(path)
  if (!success) throw new Error('The chat directory could not be created')
  return path
}

function localDay(date: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-')
}

/** Deletes the folder of a chat; does nothing for a root and for any path outside of the roots. */
export async function deleteChatDirectory(path: string): Promise<void> {
  const folder = normalizePath(path)
  if (!folder) return
  const runtime = captureRuntime()
  const roots = Object.values(await resolveChatRoots())
  if (!runtime.isCurrent()) throw runtimeChangedError('Runtime changed while deleting chat directory')
  // Windows does not tell letter case apart: a root may be written in another way.
  const holdsRoot = roots.some((root) => isPathWithin(root, folder))
  if (holdsRoot || !roots.some((root) => isInside(folder, root))) return

  await getRuntimeApis()!.files!.delete!(path).catch((error: unknown) => {
    if (!isFileSystemError(error) || error.status !== 404) throw error
  })
}
