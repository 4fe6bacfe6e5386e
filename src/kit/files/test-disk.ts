/*
 * Gives tests a FilesApi that keeps contents with their versions in a map, folders in a set, and a
 * counter in place of a clock. The API and the helpers beside it share these, so a test can change
 * a file behind the back of the code it tests. `connect` makes this API the active one for the
 * runtime.
 */
import type { FileVersion } from '../../contract/files'
import { setActiveRuntimeApis, type RuntimeApis } from '../../runtime/apis'
import { FileSystemError, type FilesApi } from '../../runtime/files/files-api'

/** For tests: files in memory, as the server gives them to the window. `calls` names what was asked. */
export function createTestDisk(start: Record<string, string> = {}) {
  const contents = new Map<string, { content: string; version: FileVersion }>()
  const folders = new Set<string>()
  const calls: string[] = []
  let clock = 0
  // Each call takes the next number as `mtimeMs`, so writing the same content twice still gives
  // two versions, 1 and then 2.
  const put = (path: string, content: string): FileVersion => {
    const version = { size: content.length, mtimeMs: (clock += 1) }
    contents.set(path, { content, version })
    return version
  }
  // `disk` is declared further down. That works because nothing calls this until `disk` has its
  // value.
  const find = (path: string) => {
    const file = contents.get(path)
    if (!file) {
      disk.refusals += 1
      throw new FileSystemError('File not found', 'not-found', 404)
    }
    return file
  }
  for (const [path, content] of Object.entries(start)) put(path, content)

  const files: FilesApi = {
    listDirectory: async (directory) => ({ directory, entries: [] }),
    search: async () => [],
    createDirectory: async (path) => ({ success: true, path }),
    async statFile(path, { optional } = {}) {
      calls.push(`stat ${path}`)
      if (folders.has(path)) return { path, isFile: false, size: 0 }
      // An optional miss is an answer and doesn't count as a refusal.
      if (optional && !contents.has(path)) return { path, isFile: false, size: 0, isMissing: true }
      // The version is taken before the wait, so the answer lacks what a test changes in
      // `whileAnswering`.
      const stat = { path, isFile: true, ...find(path).version }
      await disk.whileAnswering()
      return stat
    },
    async readFile(path) {
      calls.push(`read ${path}`)
      return { path, isUtf8: true, ...find(path) }
    },
    async writeFile(path, content, { expected } = {}) {
      calls.push(`write ${path}`)
      // Where a file was read at version 1 and put again as 2, a write expecting 1 fails and
      // stores nothing. A missing file fails in `find` with 404.
      if (expected && find(path).version.mtimeMs !== expected.mtimeMs) throw new FileSystemError('Changed', 'changed', 409)
      const version = put(path, content)
      // The content is stored by now, so a `put` in here makes the version in the answer outdated.
      disk.whileWriting()
      return { success: true, path, version }
    },
    async readState(path) {
      calls.push(`state ${path}`)
      return JSON.stringify([...contents].filter(([file]) => file.startsWith(path)))
    },
    async delete(path) {
      for (const file of contents.keys()) if (file.startsWith(path)) contents.delete(file)
      return { success: true }
    },
    async rename(from, to) {
      const { content, version } = find(from)
      contents.delete(from)
      // The version moves along: a rename alone doesn't look like a change.
      contents.set(to, { content, version })
      return { success: true, path: to }
    },
  }
  const disk = {
    files,
    calls,
    /** How often a file was asked for that isn't there. */
    refusals: 0,
    whileWriting: () => {},
    /** While what was found about a file is on its way. */
    whileAnswering: async () => {},
    /** What another program does. */
    put,
    remove: (path: string) => void contents.delete(path),
    putFolder: (path: string) => void (contents.delete(path), folders.add(path)),
    read: (path: string) => contents.get(path)?.content,
    connect: () => setActiveRuntimeApis({ files } as RuntimeApis),
  }
  return disk
}
