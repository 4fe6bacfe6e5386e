import { normalizeCandidatePath, normalizePath, pathBaseName } from '../../lib/paths'
import type { ClientCore } from './client-core'
import { runOpenCodeOperation } from './errors'

type Directory = string | null | undefined

export type FileSearchHit = { name: string; path: string; relativePath: string; extension?: string }

/** What OpenCode itself knows and does about files and folders. All else goes through `runtime/files/`. */
export function createFileSystemOperations({ clientFor, resolveDirectory, getScopedSdkClient }: ClientCore) {
  return {
    async searchFiles(
      query: string,
      { directory, limit, type }: { directory?: Directory; limit?: number; type?: 'file' | 'directory' } = {},
    ): Promise<FileSearchHit[]> {
      const base = resolveDirectory(directory)
      try {
        const input = { type, limit: Number.isFinite(limit) ? limit : undefined }
        const ask = (text: string) => runOpenCodeOperation('file.find', () => clientFor(directory).file.find({ ...input, query: text }))
        // A Mac keeps "é" as a letter and its accent, and OpenCode compares the characters.
        const answers = await Promise.all([...new Set([query.normalize('NFC'), query.normalize('NFD')])].map(ask))
        const paths = new Set(answers.flatMap(({ data }) => data.map((hit) => hit.path)))
        return [...paths].map((path) => toSearchHit(path, base))
      } catch (error) {
        console.error('Failed to search files:', error)
        throw error
      }
    },

    /** Lets OpenCode drop what it keeps of a folder that nobody uses. */
    async releaseLocation(directory: Directory): Promise<void> {
      const folder = normalizeCandidatePath(directory)
      if (!folder) throw new Error('releaseLocation needs a directory')
      await runOpenCodeOperation('debug.location.evict', () => getScopedSdkClient(folder).debug.location.evict())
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
