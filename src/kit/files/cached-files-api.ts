import type { FileVersion } from '../../contract/files'
import { isPathWithin, normalizePath } from '../../lib/paths'
import type { FileReadOptions, FileReadResult, FilesApi } from '../../runtime/files/files-api'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'

const mostEntries = 60
const mostBytes = 48 * 1024 * 1024

type Entry = { result: FileReadResult & { version: FileVersion }; path: string; bytes: number }
type Change = { paths: string[]; ended: Promise<unknown> }
type Reading = { path: string; isOvertaken: boolean }

/**
 * The same files, with the texts read last kept in memory: one that is unchanged on the disk costs a question for its version. A
 * read and a change of the same path never overlap, and whatever has to wait for another fails when the window has moved to
 * another server meanwhile.
 */
export function createCachedFilesApi(files: FilesApi): FilesApi {
  /** The one used last stands last. */
  const entries = new Map<string, Entry>()
  const changes = new Set<Change>()
  const readings = new Set<Reading>()

  /** The changes in the same places that have begun or wait. */
  function findChanges(paths: string[]): Promise<unknown>[] {
    const found = [...changes].filter((change) => change.paths.some((changed) => paths.some((path) => overlap(path, changed))))
    return found.map(({ ended }) => ended)
  }

  /** Until nobody here changes this place any more. */
  async function awaitChanges(path: string, runtime: RuntimeGuard): Promise<void> {
    for (let found = findChanges([path]); found.length > 0; found = findChanges([path])) await Promise.all(found)
    runtime.assertCurrent()
  }

  function forget(paths: string[]): void {
    const isAffected = ({ path }: { path: string }) => paths.some((changed) => isPathWithin(path, changed))
    for (const [key, entry] of entries) if (isAffected(entry)) entries.delete(key)
    for (const reading of readings) if (isAffected(reading)) reading.isOvertaken = true
  }

  function remember(key: string, path: string, result: FileReadResult): void {
    const { version, content } = result
    const bytes = version ? Math.max(version.size, content.length) : Infinity
    entries.delete(key)
    if (!version || bytes > mostBytes) return
    entries.set(key, { result: { ...result, version }, path, bytes })
    let total = [...entries.values()].reduce((sum, entry) => sum + entry.bytes, 0)
    for (const [oldest, entry] of entries) {
      if (total <= mostBytes && entries.size <= mostEntries) break
      entries.delete(oldest)
      total -= entry.bytes
    }
  }

  async function readKept(key: string, path: string, options: FileReadOptions): Promise<FileReadResult | null> {
    const entry = entries.get(key)
    if (!entry) return null
    const stat = await files.statFile?.(path, options).catch(() => null)
    const isSame = stat?.isFile && stat.size === entry.result.version.size && stat.mtimeMs === entry.result.version.mtimeMs
    if (entries.get(key) !== entry) return null
    entries.delete(key)
    if (!isSame) return null
    entries.set(key, entry)
    return entry.result
  }

  async function readFile(named: string, options: FileReadOptions = {}): Promise<FileReadResult> {
    const runtime = captureRuntime()
    const path = normalizePath(named)
    const key = JSON.stringify([runtime.runtimeKey, options.directory ?? '', path])
    // What lies outside the workspace opens for one question at a time.
    const isKept = !options.fresh && !options.allowOutsideWorkspace && !options.outsideFileGrant
    for (;;) {
      await awaitChanges(path, runtime)
      const reading: Reading = { path, isOvertaken: false }
      readings.add(reading)
      try {
        const kept = isKept ? await readKept(key, path, options) : null
        const result = kept ?? (await files.readFile!(path, options))
        runtime.assertCurrent()
        if (reading.isOvertaken) continue
        if (!kept && isKept) remember(key, path, result)
        return result
      } finally {
        readings.delete(reading)
      }
    }
  }

  /** A save that is still under way would later count as somebody else's change. */
  async function readState(path: string, options?: { namesOnly?: boolean }): Promise<string | null> {
    await awaitChanges(normalizePath(path), captureRuntime())
    return files.readState!(path, options)
  }

  async function change<Result>(named: string[], run: () => Promise<Result>): Promise<Result> {
    const runtime = captureRuntime()
    const paths = named.map(normalizePath)
    const running = Promise.all(findChanges(paths)).then(() => {
      runtime.assertCurrent()
      forget(paths)
      return run()
    })
    const entry: Change = { paths, ended: running.catch(() => {}) }
    changes.add(entry)
    try {
      return await running
    } finally {
      changes.delete(entry)
      forget(paths)
    }
  }

  const { writeFile, uploadFile, rename, delete: remove } = files
  return {
    ...files,
    ...(files.readFile && { readFile }),
    ...(files.readState && { readState }),
    ...(writeFile && { writeFile: (path, content, options) => change([path], () => writeFile(path, content, options)) }),
    ...(uploadFile && { uploadFile: (path, bytes, options) => change([path], () => uploadFile(path, bytes, options)) }),
    ...(remove && { delete: (path, options) => change([path], () => remove(path, options)) }),
    ...(rename && { rename: (from, to) => change([from, to], () => rename(from, to)) }),
  }
}

function overlap(one: string, other: string): boolean {
  return isPathWithin(one, other) || isPathWithin(other, one)
}
