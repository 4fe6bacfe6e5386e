import {
  type DirectoryEntryRecord, directoryListingSchema, type FilesystemHomeAnswer, filesystemHomeSchema, readFileReason,
} from '../../contract/files'
import { isRecord } from '../../lib/is-record'
import { normalizeCandidatePath, normalizePath, pathBaseName } from '../../lib/paths'
import { getDesktopHomeDirectory } from '../desktop-bridge'
import { getRuntimeKey } from '../endpoint'
import { FileSystemError } from '../files/files-api'
import { runtimeFetch } from '../request'
import type { ClientCore } from './client-core'
import { runOpenCodeOperation } from './errors'
import { SharedRequests } from './shared-requests'

type Directory = string | null | undefined

export type FileSearchHit = { name: string; path: string; relativePath: string; extension?: string }

const listingCacheTime = 5_000

/** Folders and files as pickers, chats and projects need them; everything else goes through `FilesApi`. */
export function createFileSystemOperations(core: ClientCore) {
  const { clientFor, resolveDirectory } = core
  const listings = new SharedRequests<DirectoryEntryRecord[]>()
  const listingCache = new Map<string, { entries: DirectoryEntryRecord[]; expiresAt: number }>()
  let listingGeneration = 0

  /** What is on its way still answers those who wait for it, and nobody else. */
  function forgetListings(): void {
    listingGeneration += 1
    listings.clear()
    listingCache.clear()
  }

  core.onReconnect(forgetListings)

  async function loadListing(path: string, respectGitignore: boolean): Promise<DirectoryEntryRecord[]> {
    const query = { path: path || undefined, respectGitignore: respectGitignore || undefined }
    const response = await runtimeFetch('/api/fs/list', { query })
    const answer = await readAnswer(response)
    if (!response.ok) {
      throw new FileSystemError(errorText(answer) ?? 'Failed to list directory', readFileReason(answer.reason), response.status)
    }
    const listing = directoryListingSchema.safeParse(answer)
    if (!listing.success) throw new FileSystemError('Directory listing returned an invalid response', 'invalid-response')
    return listing.data.entries
  }

  /** Several parts of a starting window ask for it, one after the other. */
  let toldHome: { runtimeKey: string; home: string } | null = null

  return {
    async getFilesystemHome(): Promise<string | null> {
      const runtimeKey = getRuntimeKey()
      const known = !runtimeKey || runtimeKey === 'local' ? getDesktopHomeDirectory() : null
      if (known) return known
      if (toldHome?.runtimeKey === runtimeKey) return toldHome.home
      try {
        const response = await runtimeFetch('/api/fs/home', { headers: { Accept: 'application/json' } })
        const { home } = await requireOk(response, 'Failed to resolve home directory')
        return typeof home === 'string' && home ? home : null
      } catch (error) {
        console.warn('Failed to resolve filesystem home directory:', error)
        return null
      }
    },

    async getFilesystemHomeInfo(): Promise<FilesystemHomeAnswer> {
      const runtimeKey = getRuntimeKey()
      const response = await runtimeFetch('/api/fs/home', { headers: { Accept: 'application/json' } })
      const info = filesystemHomeSchema.safeParse(await readAnswer(response))
      if (!response.ok || !info.success) throw new Error(`Failed to resolve the chats root (${response.status})`)
      toldHome = { runtimeKey, home: info.data.home }
      return info.data
    },

    /** Makes a folder OpenCode's working directory. Null when the path is unusable. */
    async setOpenCodeWorkingDirectory(path: Directory): Promise<Record<string, unknown> | null> {
      if (typeof path !== 'string' || !path.trim()) {
        console.warn('[OpencodeClient] setOpenCodeWorkingDirectory: invalid path', path)
        return null
      }
      try {
        const response = await postJson('/api/morvalen/directory', { path })
        const answer = await requireOk(response, 'Failed to update OpenCode working directory')
        return Object.keys(answer).length > 0 ? answer : { success: true, restarted: false, path }
      } catch (error) {
        console.warn('Failed to update OpenCode working directory:', error)
        throw error
      }
    },

    async listLocalDirectory(
      path: Directory,
      { respectGitignore = false }: { respectGitignore?: boolean } = {},
    ): Promise<DirectoryEntryRecord[]> {
      const folder = normalizePath(path)
      const key = `${folder}|${respectGitignore ? 1 : 0}`
      const cached = listingCache.get(key)
      if (cached && cached.expiresAt > Date.now()) return cached.entries
      return listings.share(key, async () => {
        const generation = listingGeneration
        try {
          const entries = await loadListing(folder, respectGitignore)
          if (generation === listingGeneration) listingCache.set(key, { entries, expiresAt: Date.now() + listingCacheTime })
          return entries
        } catch (error) {
          console.error('Failed to list directory contents:', error)
          throw error
        }
      })
    },

    /** `asProject`: the folder of a new project, anywhere on the disk. */
    async createDirectory(
      path: string,
      { asProject, allowOutsideWorkspace }: { asProject?: boolean; allowOutsideWorkspace?: boolean } = {},
    ): Promise<{ success: boolean; path: string }> {
      const answer = asProject
        ? await requireOk(await postJson('/api/morvalen/directory', { path, create: true }), 'Failed to create project directory')
        : await requireOk(
            await postJson('/api/fs/mkdir', { path, ...(allowOutsideWorkspace && { allowOutsideWorkspace }) }),
            'Failed to create directory',
          )
      // The new folder must show in the next listing of the one it lies in.
      forgetListings()
      return { success: answer.success !== false, path: typeof answer.path === 'string' ? answer.path : path }
    },

    async cloneRepository(request: {
      remoteUrl: string
      destinationPath: string
      gitIdentityId?: string
    }): Promise<{ success: boolean; path: string }> {
      const response = await postJson('/api/fs/clone', request)
      return (await requireOk(response, 'Failed to clone repository')) as { success: boolean; path: string }
    },

    async searchFiles(
      query: string,
      { directory, limit, type }: { directory?: Directory; limit?: number; type?: 'file' | 'directory' } = {},
    ): Promise<FileSearchHit[]> {
      const base = resolveDirectory(directory)
      try {
        const input = { query, type, limit: Number.isFinite(limit) ? limit : undefined }
        const { data } = await runOpenCodeOperation('file.find', () => clientFor(directory).file.find(input))
        return data.map((hit) => toSearchHit(hit.path, base))
      } catch (error) {
        console.error('Failed to search files:', error)
        throw error
      }
    },

    /** Lets OpenCode drop what it keeps of a folder that nobody uses. */
    async releaseLocation(directory: Directory): Promise<void> {
      const folder = normalizeCandidatePath(directory)
      if (!folder) throw new Error('releaseLocation needs a directory')
      await runOpenCodeOperation('debug.location.evict', () => core.getScopedSdkClient(folder).debug.location.evict())
    },

    initializeGit(directory?: Directory): Promise<void> {
      return runOpenCodeOperation('vcs.init', () => clientFor(directory).vcs.init())
    },
  }
}

function toSearchHit(hit: string, base: string | null): FileSearchHit {
  // A name may begin with a blank.
  const relativePath = normalizePath(`/${hit}`).slice(1)
  const name = relativePath ? pathBaseName(relativePath) : relativePath
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : undefined
  const path = base ? normalizePath(`${base}/${relativePath}`) : relativePath
  return { name, path, relativePath, ...(extension !== undefined && { extension }) }
}

function postJson(path: string, body: object): Promise<Response> {
  return runtimeFetch(path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
    body: JSON.stringify(body),
  })
}

/** The answer's fields; none when it is no JSON object. */
async function readAnswer(response: Response): Promise<Record<string, unknown>> {
  const answer: unknown = await response.json().catch(() => null)
  return isRecord(answer) ? answer : {}
}

async function requireOk(response: Response, fallback: string): Promise<Record<string, unknown>> {
  const answer = await readAnswer(response)
  if (!response.ok) throw new Error(errorText(answer) ?? fallback)
  return answer
}

function errorText({ error }: Record<string, unknown>): string | undefined {
  return typeof error === 'string' && error ? error : undefined
}
