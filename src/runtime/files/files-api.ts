import {
  type ContentSearchMatch,
  fileLimits,
  type FileReason,
  type FileVersion,
  fileVersionSchema,
  readFileReason,
  readFileTag,
} from '../../contract/files'
import { normalizePath, parentDirectory, pathBaseName } from '../../lib/paths'
import { readRefusal, ServerCallError } from '../call-server'
import { changingWindow } from '../changing-window'
import { runtimeFetch, type RuntimeFetchOptions } from '../request'
import { captureRuntime } from '../runtime-guard'
import { sendWaitingRead } from '../waiting-requests'
import { asRecord, readJson, readRecord } from './json-answers'
import { decodeText } from './decode-text'
import { encodeText } from './long-texts'
import { saveFile } from './save-file'

// The one way in which views read and change the files of the window's server.

/** `size`: of a file, in bytes. */
export type DirectoryEntry = { name: string; path: string; isDirectory: boolean; isLink?: true; size?: number }
export type DirectoryListing = {
  directory: string
  entries: DirectoryEntry[]
  /** Of further entries, which can only be shown. */
  unusableNames?: string[]
  /** When an entry last came or went; missing when that was only just now. */
  mtimeMs?: number
}
export type FileStat = {
  path: string
  isFile: boolean
  size: number
  mtimeMs?: number
  /** The server lets nobody write it: it lies outside of all projects. */
  isReadOnly?: true
  /** Only where it was asked for as `optional`. */
  isMissing?: true
}
export type FileReadResult = {
  /** The whole text, a byte order mark included. */
  content: string
  path: string
  /** False when bytes of the file could not be read as UTF-8: writing `content` back would destroy them. */
  isUtf8: boolean
  /** What was read; missing on hosts that don't tell. */
  version?: FileVersion
}
export type FileWriteResult = {
  success: boolean
  path: string
  /** What a write or an upload has made, to save over next time. */
  version?: FileVersion
}
export type FileDeleteResult = { success: boolean }
export type FileSearchHit = { path: string; preview: [relativePath: string] }
export type ContentSearchResult =
  | { status: 'ok'; matches: ContentSearchMatch[]; more?: Readonly<Record<string, number>>; stopped?: 'limit' | 'deadline' }
  | { status: 'unavailable' }
  | { status: 'invalid-pattern'; message: string }

/** Which file is meant. A grant of the server opens one file outside the workspace. */
export type FileAccessOptions = { directory?: string; allowOutsideWorkspace?: boolean; outsideFileGrant?: string }
export type FileReadOptions = FileAccessOptions & {
  /** A missing file reads as empty text. */
  optional?: boolean
  /** Past the browser's cache. */
  fresh?: boolean
}
/**
 * `expected`: the version that was read. When the file on disk is another one by now nothing is written, and the call fails with the
 * reason "changed" or "not-found".
 */
export type FileWriteOptions = { expected?: FileVersion }
type SearchOptions = { directory: string; query: string; includeHidden?: boolean; respectGitignore?: boolean }
export type NameSearchOptions = SearchOptions & { maxResults?: number }
export type ContentSearchOptions = SearchOptions & { regex?: boolean; limit?: number; signal?: AbortSignal }

/** A host may lack members: what they do is then not offered. */
export type FilesApi = {
  listDirectory(path: string, options?: { respectGitignore?: boolean }): Promise<DirectoryListing>
  search(options: NameSearchOptions): Promise<FileSearchHit[]>
  createDirectory(path: string): Promise<FileWriteResult>
  searchContents?(options: ContentSearchOptions): Promise<ContentSearchResult>
  /** `optional`: a missing file is no failure. `isOnlyNamed`: nobody has picked it, so one with keys counts as missing. */
  statFile?(path: string, options?: FileAccessOptions & { optional?: boolean; isOnlyNamed?: boolean }): Promise<FileStat>
  readFile?(path: string, options?: FileReadOptions): Promise<FileReadResult>
  writeFile?(path: string, content: string, options?: FileWriteOptions): Promise<FileWriteResult>
  uploadFile?(
    path: string,
    bytes: Blob | Uint8Array<ArrayBuffer>,
    options?: FileWriteOptions & { overwrite?: boolean; signal?: AbortSignal },
  ): Promise<FileWriteResult>
  /**
   * Of a file or a folder with all that is in it, for the question whether to delete it. `namesOnly`: what is written into its files
   * doesn't count.
   */
  readState?(path: string, options?: { namesOnly?: boolean }): Promise<string | null>
  /** `state`: what the user was asked about. When it is another one by now, nothing is deleted, and the call fails with "changed". */
  delete?(path: string, options?: { state?: string | null }): Promise<FileDeleteResult>
  rename?(oldPath: string, newPath: string): Promise<FileWriteResult>
  revealPath?(path: string): Promise<FileDeleteResult>
  downloadFile?(path: string, options?: FileAccessOptions): Promise<void>
}

export type FileFailureReason = FileReason | 'invalid-response'

/** `status`: 0 where no answer was at fault. */
export class FileSystemError extends ServerCallError {
  constructor(
    message: string,
    readonly reason?: FileFailureReason,
    status = 0,
    code?: string,
    answer?: unknown,
  ) {
    super(message, status, code, answer)
    this.name = 'FileSystemError'
  }
}

export function isFileSystemError(error: unknown): error is FileSystemError {
  return error instanceof FileSystemError
}

type FilesApiOptions = {
  /** The folder that requests without one of their own are about. */
  getDirectory: () => string | null | undefined
}

const readTimeout = 30_000
/** In characters. To pack and unpack more takes both sides longer than the way. */
const longestInJson = 1_000_000

export function createFilesApi({ getDirectory }: FilesApiOptions): Required<FilesApi> {
  function request(path: string, { directory, ...options }: RuntimeFetchOptions = {}): Promise<Response> {
    return runtimeFetch(path, { ...options, directory: directory || getDirectory() })
  }

  async function post(path: string, body: object, options?: RuntimeFetchOptions): Promise<Record<string, unknown>> {
    const response = await request(path, {
      ...options,
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
    if (!response.ok) throw await readFailure(response)
    return readRecord(response)
  }

  /** Git sees the change, and the other windows are told of it by its folder. */
  const change = (call: string, path: string, body: object, signal?: AbortSignal) =>
    post(`/api/fs/${call}`, body, { query: { changedBy: changingWindow }, directory: parentDirectory(path), signal })

  const uploadFile: Required<FilesApi>['uploadFile'] = async (path, bytes, { overwrite, expected, signal } = {}) => {
    const file = normalizePath(path)
    const response = await request('/api/fs/upload', {
      method: 'POST',
      query: {
        path: file,
        overwrite: overwrite || undefined,
        expected: expected && `${expected.size},${expected.mtimeMs}`,
        changedBy: changingWindow,
      },
      directory: parentDirectory(file),
      headers: { 'Content-Type': 'application/octet-stream' },
      body: bytes,
      signal,
    })
    if (!response.ok) throw await readFailure(response)
    return changeResult(await readRecord(response), file)
  }

  return {
    async listDirectory(path, { respectGitignore } = {}) {
      const folder = normalizePath(path)
      const query = { path: folder || undefined, respectGitignore: respectGitignore || undefined }
      const response = await request('/api/fs/list', { query })
      if (!response.ok) throw await readFailure(response)
      return parseDirectoryListing(await readJson(response), folder)
    },

    async search({ directory, query, maxResults, includeHidden, respectGitignore }) {
      const folder = normalizePath(directory)
      const limit = Number.isFinite(maxResults) ? maxResults : undefined
      const response = await request('/api/find/file', {
        query: {
          directory: folder || undefined,
          query,
          dirs: false,
          type: 'file',
          limit,
          ...reachQuery({ includeHidden, respectGitignore }),
        },
      })
      if (!response.ok) throw await readFailure(response)
      const hits = await readJson(response)
      const base = folder || normalizePath(getDirectory())
      return Array.isArray(hits) ? hits.filter((hit) => typeof hit === 'string').map((hit) => searchHit(base, hit)) : []
    },

    async searchContents(options) {
      const { searchContents } = await import('./search-contents')
      return searchContents(options)
    },

    async createDirectory(path) {
      const folder = normalizePath(path)
      const answer = await post('/api/fs/mkdir', { path: folder })
      if (answer.success === undefined) throw new FileSystemError('', 'invalid-response')
      return changeResult(answer, folder)
    },

    async statFile(path, { directory, optional, isOnlyNamed, ...access } = {}) {
      const file = normalizePath(path)
      const response = await request('/api/fs/stat', {
        query: { path: file, ...accessQuery(access), optional: optional || undefined, named: isOnlyNamed || undefined },
        directory,
        signal: AbortSignal.timeout(readTimeout),
      })
      if (!response.ok) throw await readFailure(response)
      const { path: answered, isFile, size, mtimeMs, isReadOnly, exists } = await readRecord(response)
      return {
        path: typeof answered === 'string' ? normalizePath(answered) : file,
        isFile: isFile === true,
        size: typeof size === 'number' ? size : 0,
        ...(typeof mtimeMs === 'number' ? { mtimeMs } : {}),
        ...(isReadOnly === true ? { isReadOnly } : {}),
        ...(exists === false ? { isMissing: true } : {}),
      }
    },

    async readFile(path, { directory, optional, fresh, ...access } = {}) {
      const file = normalizePath(path)
      return whileItComes(async (signal, follow) => {
        const response = await request('/api/fs/read', {
          query: { path: file, ...accessQuery(access), optional: optional || undefined },
          directory,
          cache: optional || fresh ? 'no-store' : 'default',
          signal,
        })
        if (!response.ok) throw await readFailure(response)
        const version = readFileTag(response.headers.get('etag'))
        return { ...(await decodeText(await follow(response).arrayBuffer())), path: file, ...(version && { version }) }
      })
    },

    async writeFile(path, content, { expected } = {}) {
      const file = normalizePath(path)
      const runtime = captureRuntime()
      const bytes = content.length > longestInJson ? await encodeText(content) : null
      const write = async (signal?: AbortSignal) => {
        runtime.assertCurrent()
        // What is longer could not be read again, and the call below is refused.
        if (bytes && bytes.size <= fileLimits.textBytes) return uploadFile(file, bytes, { expected, overwrite: true, signal })
        return changeResult(await change('write', file, { path: file, content, expected }, signal), file)
      }
      // Over another version than the expected one nothing is written: so it may go out again where a dead line would hold it for ever.
      return expected ? sendWaitingRead(write, null, bytes?.size ?? content.length) : write()
    },

    uploadFile,

    async readState(path, { namesOnly } = {}) {
      const response = await request('/api/fs/state', { query: { path: normalizePath(path), names: namesOnly || undefined } })
      if (!response.ok) throw await readFailure(response)
      const { state } = await readRecord(response)
      return typeof state === 'string' ? state : null
    },

    async delete(path, { state } = {}) {
      const answer = await change('delete', path, { path: normalizePath(path), state })
      return { success: answer.success === true }
    },

    // The server gets both paths as the user typed them.
    async rename(oldPath, newPath) {
      return changeResult(await change('rename', newPath, { oldPath, newPath }), newPath)
    },

    async revealPath(path) {
      const answer = await post('/api/fs/reveal', { path: normalizePath(path) })
      return { success: answer.success === true }
    },

    async downloadFile(path, { directory, ...access } = {}) {
      const file = normalizePath(path)
      const response = await request('/api/fs/raw', { query: { path: file, download: true, ...accessQuery(access) }, directory })
      if (!response.ok) throw await readFailure(response)
      const bytes = await response.blob()
      const name = file === '' || file === '/' ? 'file' : pathBaseName(file)
      await saveFile(bytes, name)
    },
  }
}

/** Where a search looks. Only what differs from the usual is said. */
export function reachQuery({ includeHidden, respectGitignore }: Pick<SearchOptions, 'includeHidden' | 'respectGitignore'>) {
  return { includeHidden: includeHidden || undefined, respectGitignore: respectGitignore === false ? false : undefined }
}

function accessQuery({ allowOutsideWorkspace, outsideFileGrant }: FileAccessOptions) {
  return { allowOutsideWorkspace: allowOutsideWorkspace || undefined, outsideFileGrant: outsideFileGrant || undefined }
}

/** Gives up when nothing has come for a while. On a slow line, a long file may take as long as it needs. */
async function whileItComes<Result>(
  read: (signal: AbortSignal, follow: (response: Response) => Response) => Promise<Result>,
): Promise<Result> {
  const stop = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(() => stop.abort(new DOMException('The server has stopped answering.', 'TimeoutError')), readTimeout)
  }
  const follow = ({ body }: Response) =>
    new Response(
      body?.pipeThrough(
        new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
          transform(chunk, controller) {
            wait()
            controller.enqueue(chunk)
          },
        }),
      ),
    )
  try {
    wait()
    return await read(stop.signal, follow)
  } finally {
    clearTimeout(timer)
  }
}

// ---- reading answers

/** Every listing, of a server or a host, goes through here. Entries without a name or path are dropped. */
export function parseDirectoryListing(answer: unknown, requestedPath: string): DirectoryListing {
  const { directory, path, entries, unusableNames, mtimeMs } = asRecord(answer)
  if (!Array.isArray(entries)) throw new FileSystemError('', 'invalid-response')
  const named = [directory, path].find((candidate) => typeof candidate === 'string')
  return {
    directory: normalizePath(named ?? requestedPath),
    entries: entries.flatMap(parseEntry),
    ...(Array.isArray(unusableNames) ? { unusableNames: unusableNames.map(String) } : {}),
    ...(typeof mtimeMs === 'number' ? { mtimeMs } : {}),
  }
}

function parseEntry(entry: unknown): DirectoryEntry[] {
  const { name, path, isDirectory, isSymbolicLink, size } = asRecord(entry)
  if (typeof name !== 'string' || typeof path !== 'string') return []
  return [
    {
      name,
      path: normalizePath(path),
      isDirectory: Boolean(isDirectory),
      ...(isSymbolicLink === true && { isLink: true }),
      ...(typeof size === 'number' && { size }),
    },
  ]
}

function searchHit(directory: string, relativePath: string): FileSearchHit {
  // A name may begin with a blank.
  const relative = normalizePath(`/${relativePath}`).slice(1)
  return { path: normalizePath(directory ? `${directory}/${relative}` : relative), preview: [relative] }
}

function changeResult(answer: Record<string, unknown>, path: string): FileWriteResult {
  const version = fileVersionSchema.safeParse(answer.version)
  return {
    success: answer.success === true,
    path: typeof answer.path === 'string' ? normalizePath(answer.path) : path,
    ...(version.success ? { version: version.data } : {}),
  }
}

export async function readFailure(response: Response): Promise<FileSystemError> {
  const { message, status, code, answer } = await readRefusal(response)
  return new FileSystemError(message, readFileReason(asRecord(answer).reason), status, code, answer)
}
