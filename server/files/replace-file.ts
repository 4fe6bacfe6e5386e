import { randomUUID } from 'node:crypto'
import { constants, type Stats } from 'node:fs'
import { access, link, lstat, mkdir, open, readdir, readlink, rename, rm, rmdir, symlink, unlink, type FileHandle } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { z } from 'zod'
import type { FileVersion } from '../../src/contract/files'
import { oneAtATimeByKey } from '../../src/lib/in-turn'
import { runProgram } from '../processes/run-program'
import { renameOver } from '../storage/json-file'
import { TraceKind } from '../storage/traces'
import { errorCode, isMissing, refusal } from './file-failures'
import { refuseUnlessRegular } from './serve-file'

/** `into`: the draft is complete, and is being copied into this file. */
const drafts = new TraceKind('draft', z.object({ path: z.string(), into: z.string().optional() }), async (trace) => {
  const { path, into } = trace.data
  if (into && (await isHalfWritten(into, path))) await writeThrough(path, into, await lstat(into))
  else await rm(path, { force: true })
  await trace.strike()
})

const draftName = /(^|\/)\.morvalen-[0-9a-f-]{36}\.new$/

/** Drafts come and go while files are saved, and concern nobody. */
export function isDraft(path: string): boolean {
  return draftName.test(path)
}

/**
 * Fills a new file beside `place` and gives it that name only when it is complete and on disk: no reader ever sees
 * half a file, and a failure leaves nothing behind. A file with several names is written over instead, or the others would keep the
 * old text; so is one that would change its owner, or whose folder takes no new files. Without `overwrite` an existing file is a
 * conflict. Answers what it made.
 */
export async function putFile(
  place: string,
  fill: (file: FileHandle) => Promise<void>,
  { overwrite, check }: { overwrite: boolean; /** Last chance to refuse. */ check: () => Promise<void> },
): Promise<FileVersion> {
  const old = overwrite ? await findFileToReplace(place) : null
  const folder = dirname(place)
  const isFolderOpen =
    !old ||
    (await access(folder, constants.W_OK).then(
      () => true,
      () => false,
    ))
  // Not derived from the old name, which may already be as long as a name can be.
  const draft = join(isFolderOpen ? folder : tmpdir(), `.morvalen-${randomUUID()}.new`)
  const trace = await drafts.note({ path: draft })
  let version: FileVersion
  let isReplaceable = true
  try {
    // Nobody reads in it what the old file kept to itself.
    const file = await open(draft, 'wx', old ? old.mode & 0o666 : 0o666)
    try {
      await fill(file)
      if (old) isReplaceable = isFolderOpen && old.nlink === 1 && (await takeOver(file, old))
      if (old && isReplaceable) await copyAttributes(place, draft)
      await file.sync()
      version = versionOf(await file.stat())
    } finally {
      await file.close()
    }
    return await inTurn(place, async () => {
      await check()
      if (old && !isReplaceable) {
        await trace.change({ path: draft, into: place })
        return writeThrough(draft, place, old)
      }
      if (overwrite) await renameOver(draft, place)
      else await moveToFreeName(draft, place)
      return version
    })
  } catch (error) {
    await rm(draft, { force: true })
    throw error
  } finally {
    await trace.strike()
  }
}

/** Two windows may save over the same version at once: the second one has to see what the first one made. */
const inTurn = oneAtATimeByKey()

export function versionOf({ size, mtimeMs }: Stats): FileVersion {
  return { size, mtimeMs }
}

async function findFileToReplace(place: string): Promise<Stats | null> {
  const old = await lstatIfThere(place)
  if (!old) return null
  refuseUnlessRegular(old)
  // Renaming would replace a write-protected file as well.
  await access(place, constants.W_OK)
  return old
}

/** False: the file would belong to somebody else than the old one. Only an administrator may give files away. */
async function takeOver(file: FileHandle, old: Stats): Promise<boolean> {
  const { uid, gid } = await file.stat()
  const hasOwner =
    (uid === old.uid && gid === old.gid) ||
    (await file.chown(old.uid, old.gid).then(
      () => true,
      () => false,
    ))
  if (hasOwner) await file.chmod(old.mode & 0o7777)
  return hasOwner
}

/**
 * Access lists and further attributes, which Node.js knows nothing of. Without this program, and on disks that have none, the file
 * goes on without them.
 */
async function copyAttributes(from: string, to: string): Promise<void> {
  if (process.platform !== 'linux') return
  const args = ['--attributes-only', '--preserve=mode,xattr', '--', from, to]
  await runProgram('cp', args, { longest: 10_000 })
}

/**
 * Copies the complete file `draft` into the one at `place`. What makes that longer goes first: when the disk is full, the old text is
 * still there. Should the machine stop in between, the draft has the new one.
 */
async function writeThrough(draft: string, place: string, old: Stats): Promise<FileVersion> {
  const source = await open(draft, 'r')
  const target = await open(place, constants.O_RDWR | (constants.O_NOFOLLOW ?? 0)).catch(async (error) => {
    await source.close()
    throw error
  })
  try {
    const { ino, dev, size } = await target.stat()
    if (ino !== old.ino || dev !== old.dev) throw refusal('changed')
    const { size: newSize } = await source.stat()
    await copyPart(source, target, size, newSize).catch(async (error) => {
      await target.truncate(size)
      throw error
    })
    await copyPart(source, target, 0, Math.min(size, newSize))
    await target.truncate(newSize)
    await target.sync()
    const version = versionOf(await target.stat())
    await unlink(draft)
    return version
  } finally {
    await Promise.all([source.close(), target.close()])
  }
}

/** In milliseconds. Who has changed the file later than that after the draft was complete has seen what was in it. */
const longestCopying = 60_000

async function isHalfWritten(place: string, draft: string): Promise<boolean> {
  const [file, whole] = await Promise.all([lstatIfThere(place), lstatIfThere(draft)])
  return file !== null && whole !== null && file.mtimeMs - whole.mtimeMs < longestCopying
}

const copiedAtOnce = 1024 * 1024

async function copyPart(source: FileHandle, target: FileHandle, start: number, end: number): Promise<void> {
  for (let position = start; position < end;) {
    const { buffer, bytesRead } = await source.read(new Uint8Array(Math.min(copiedAtOnce, end - position)), { position })
    // Reading and writing may both stop short.
    const { bytesWritten } = await target.write(buffer, 0, bytesRead, position)
    if (bytesWritten === 0) throw new Error('The new text could not be copied into the file.')
    position += bytesWritten
  }
}

/** Renames in one step that fails when something already has the new name. */
export async function moveToFreeName(from: string, to: string): Promise<void> {
  const entry = await lstat(from)
  if (process.platform === 'win32') return moveAfterLook(from, to)
  if (entry.isDirectory()) return moveFolder(from, to)
  try {
    // Some systems would follow a link when they make a second name for it.
    if (entry.isSymbolicLink()) await symlink(await readlink(from), to)
    else await link(from, to)
  } catch (error) {
    if (!['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EMLINK'].includes(errorCode(error))) throw error
    return moveAfterLook(from, to)
  }
  await unlink(from).catch(async (error) => {
    await unlink(to)
    throw error
  })
}

/** A folder can be renamed onto an empty one: making that first takes the name. */
async function moveFolder(from: string, to: string): Promise<void> {
  await mkdir(to)
  await rename(from, to).catch(async (error) => {
    await rmdir(to).catch(() => {})
    throw error
  })
}

/** For file systems on which a name can't be taken first. */
async function moveAfterLook(from: string, to: string): Promise<void> {
  if (await lstatIfThere(to)) throw refusal('already-exists')
  await rename(from, to)
}

/** Whether both names lead to one entry, on a disk that doesn't tell letter case or forms of accents apart. */
export async function isOtherSpelling(from: string, to: string): Promise<boolean> {
  const [old, found] = await Promise.all([lstat(from), lstatIfThere(to)])
  if (!found || found.ino !== old.ino || found.dev !== old.dev) return false
  return !(await readdir(dirname(to))).includes(basename(to))
}

async function lstatIfThere(path: string): Promise<Stats | null> {
  return lstat(path).catch((error) => {
    if (isMissing(error)) return null
    throw error
  })
}
