import type { Hono } from 'hono'
import { lstat, mkdir, rename, rm, stat, type FileHandle } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, parse } from 'node:path'
import {
  directoryCreateRequestSchema,
  type FileChangeAnswer,
  fileDeleteRequestSchema,
  fileLimits,
  fileRenameRequestSchema,
  type FileVersion,
  fileVersionSchema,
  fileWriteRequestSchema,
} from '../../src/contract/files'
import { answerJson } from '../http/answer-json'
import { refuseIfChanged } from '../http/asked-state'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { findToChange } from './access'
import { isStateOfNames, readEntryState } from './entry-state'
import { errorCode, fileCall, refusal } from './file-failures'
import { isBelow, isSameOrBelow, readPath, resolveEntry, resolveLinks, writePath } from './paths'
import { isOtherSpelling, moveToFreeName, putFile, versionOf } from './replace-file'
import { legacyChatsRoot, listProjectFolders } from './workspace'

/** Line breaks and quotes take two characters in JSON. */
const writeBodyLimit = 2 * fileLimits.textBytes

export function enterWritingCalls(http: Hono, { settings, workspace }: Pick<Services, 'settings' | 'workspace'>): void {
  /** The place of the entry itself, in a folder of the workspace. */
  async function findEntry(path: string): Promise<string> {
    await findToChange(workspace, dirname(path))
    return resolveEntry(path)
  }

  type Put = {
    find: (path: string) => Promise<string>
    overwrite: boolean
    expected: FileVersion | undefined
    fill: (file: FileHandle) => Promise<void>
  }

  async function put(path: string, { find, overwrite, expected, fill }: Put) {
    const place = await find(path)
    await refuseUnlessVersion(place, expected)
    await makeFolder(dirname(place))
    /** Others go on while the file is being written: they may change it, or put a link in the way that leads elsewhere. */
    const check = async () => {
      if ((await find(path)) !== place) throw refusal('outside-workspace')
      await refuseUnlessVersion(place, expected)
    }
    return answerChange(path, await putFile(place, fill, { overwrite, check }))
  }
  const followLinks = (path: string) => findToChange(workspace, path)

  http.post(
    '/api/fs/write',
    fileCall(async (context) => {
      const { path, content, expected } = await readBody(context.req.raw, fileWriteRequestSchema, writeBodyLimit)
      const bytes = Buffer.from(content)
      if (bytes.length > fileLimits.textBytes) throw refusal('too-large')
      return put(readPath(path), { find: followLinks, overwrite: true, expected, fill: (file) => file.writeFile(bytes) })
    }),
  )

  http.post(
    '/api/fs/upload',
    fileCall(async (context) => {
      const path = readPath(context.req.query('path'))
      const overwrite = context.req.query('overwrite') === 'true'
      const find = overwrite ? followLinks : findEntry
      const fill = async (file: FileHandle) => {
        for await (const chunk of context.req.raw.body ?? []) await file.writeFile(chunk)
      }
      return put(path, { find, overwrite, expected: readExpected(context.req.query('expected')), fill })
    }),
  )

  http.post(
    '/api/fs/mkdir',
    fileCall(async (context) => {
      const { path: named, allowOutsideWorkspace } = await readBody(context.req.raw, directoryCreateRequestSchema)
      const path = readPath(named)
      await makeFolder(allowOutsideWorkspace ? path : await findToChange(workspace, path))
      return answerChange(path)
    }),
  )

  http.post(
    '/api/fs/rename',
    fileCall(async (context) => {
      const { oldPath, newPath } = await readBody(context.req.raw, fileRenameRequestSchema)
      const path = readPath(newPath)
      await refuseKeptFolder(readPath(oldPath), 'renamed or moved')
      const [from, to] = [await findEntry(readPath(oldPath)), await findEntry(path)]
      if (isBelow(to, from)) throw new HttpFailure(400, 'A folder cannot be moved into itself.', { code: 'folder-into-itself' })
      if (from === to) await lstat(from)
      else if (await isOtherSpelling(from, to)) await rename(from, to)
      else await moveToFreeName(from, to)
      return answerChange(path)
    }),
  )

  http.post(
    '/api/fs/delete',
    fileCall(async (context) => {
      const { path, state } = await readBody(context.req.raw, fileDeleteRequestSchema)
      await refuseKeptFolder(readPath(path), 'deleted')
      const place = await findEntry(readPath(path))
      await refuseIfChanged(state, () => readEntryState(place, isStateOfNames(state)))
      await rm(place, { recursive: true }).catch((error: unknown) => {
        // That is how Node tells that the system keeps a file. Taken for a missing one, it would count as deleted.
        throw errorCode(error) === 'ENOTDIR' ? refusal('os-permission') : error
      })
      return answerJson({ success: true })
    }),
  )

  http.get(
    '/api/fs/state',
    fileCall(async (context) => {
      const place = await findEntry(readPath(context.req.query('path')))
      return answerJson({ state: await readEntryState(place, context.req.query('names') === 'true') })
    }),
  )

  /**
   * Whole projects, and what holds them, don't go with a click in a file tree: their sessions would have no folder any more. Nor do
   * the commits, branches and stashes of a repository.
   */
  async function refuseKeptFolder(path: string, change: string): Promise<void> {
    const folder = await resolveEntry(path).catch(() => path)
    // Some disks don't tell letter case apart.
    if (basename(folder).toLowerCase() === '.git')
      throw new HttpFailure(403, `Git keeps the history here. It cannot be ${change} here.`, {
        code: 'git-folder',
      })
    const kept = [parse(path).root, homedir(), workspace.chatsRoot, legacyChatsRoot(), ...(await listProjectFolders(settings))]
    const places = await Promise.all(kept.map((place) => resolveLinks(place).catch(() => place)))
    if (places.some((place) => isSameOrBelow(place, folder)) || (await isAmong(folder, places.flatMap(withParents)))) {
      throw new HttpFailure(403, `This folder is a project or holds one. It cannot be ${change} here.`, { code: 'project-folder' })
    }
  }
}

function withParents(path: string): string[] {
  const parent = dirname(path)
  return parent === path ? [path] : [path, ...withParents(parent)]
}

/** Whether it is one of them under another name: most disks of Windows and macOS don't tell letter case apart. */
async function isAmong(path: string, others: string[]): Promise<boolean> {
  const own = await lstat(path, { bigint: true }).catch(() => null)
  // Some network drives number nothing.
  if (!own?.ino) return false
  const entries = await Promise.all([...new Set(others)].map((other) => lstat(other, { bigint: true }).catch(() => null)))
  return entries.some((entry) => entry?.ino === own.ino && entry.dev === own.dev)
}

function answerChange(path: string, version?: FileVersion): Response {
  return answerJson({ success: true, path: writePath(path), version } satisfies FileChangeAnswer)
}

async function refuseUnlessVersion(place: string, expected: FileVersion | undefined): Promise<void> {
  if (!expected) return
  const { size, mtimeMs } = versionOf(await stat(place))
  if (size !== expected.size || mtimeMs !== expected.mtimeMs) throw refusal('changed')
}

/** An upload has no room for it but in its address. */
function readExpected(text: string | undefined): FileVersion | undefined {
  if (text === undefined) return undefined
  const [size, mtimeMs] = text.split(',').map(Number)
  const expected = fileVersionSchema.safeParse({ size, mtimeMs })
  if (!expected.success) throw new HttpFailure(400, 'The expected version has the wrong form.')
  return expected.data
}

/** Makes a folder with its parents. One that exists is fine, a file of this name is not. */
export async function makeFolder(path: string, isParentThere = dirname(path) === path): Promise<void> {
  try {
    await mkdir(path)
  } catch (error) {
    const code = errorCode(error)
    if (code === 'ENOTDIR') throw refusal('not-directory')
    if (code === 'ENOENT' && !isParentThere) {
      // Node could make the parents, too, but says of a read-only disk that something is missing.
      await makeFolder(dirname(path))
      return makeFolder(path, true)
    }
    if (code !== 'EEXIST') throw error
  }
  if (!(await stat(path)).isDirectory()) throw refusal('not-directory')
}
