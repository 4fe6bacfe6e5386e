import { createHash, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { chmod, copyFile, lstat, mkdir, open, readdir, readlink, realpath, rm, rmdir, symlink } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { putFile } from '../../files/replace-file'
import { renameOver } from '../../storage/json-file'
import { SpaceError } from '../space-error'

// Copies of some of a project's files lie in a folder by the names that they have there. What has no copy is missing in the project, too.

const atOnce = 8

type Kind = { kind: 'file' | 'link'; size: number; isProgram: boolean } | null

/** A folder counts as nothing: it comes and goes with the files in it. */
async function readKind(path: string): Promise<Kind> {
  const stats = await lstat(path).catch(() => null)
  if (!stats || stats.isDirectory()) return null
  return { kind: stats.isSymbolicLink() ? 'link' : 'file', size: stats.size, isProgram: stats.isFile() && (stats.mode & 0o100) !== 0 }
}

/** Whether both hold the same, or are both missing. Who may run a file is another matter. */
async function isAlike(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([readKind(one), readKind(other)])
  if (!first || !second) return first === second
  if (first.kind !== second.kind) return false
  if (first.kind === 'link') return (await readlink(one)) === (await readlink(other))
  return first.size === second.size && (await digest(one)) === (await digest(other))
}

async function digest(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

async function inParallel<Item>(items: readonly Item[], work: (item: Item) => Promise<void>): Promise<void> {
  for (let from = 0; from < items.length; from += atOnce) await Promise.all(items.slice(from, from + atOnce).map(work))
}

export async function copyFiles(root: string, paths: readonly string[], folder: string): Promise<void> {
  await mkdir(folder, { recursive: true })
  await inParallel(paths, async (path) => {
    const [place, copy] = [join(root, path), join(folder, path)]
    const found = await readKind(place)
    if (!found) return
    await mkdir(dirname(copy), { recursive: true })
    if (found.kind === 'link') await symlink(await readlink(place), copy)
    else await copyFile(place, copy)
  })
}

export function listWithFolders(paths: readonly string[]): ReadonlySet<string> {
  const all = new Set(paths)
  for (const path of paths) for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) all.add(path.slice(0, end))
  return all
}

/** Whether there is a folder with something in it that is not among these. */
export async function holdsOthers(root: string, folder: string, known: ReadonlySet<string>): Promise<boolean> {
  const names = await readdir(join(root, folder), { recursive: true }).catch(() => [])
  return names.some((name) => !known.has(`${folder}/${name}`.replaceAll(sep, '/')))
}

type Exchange = { paths: readonly string[]; /** What is there. */ from: string; /** What is to be there. */ to: string }

/** The files that are neither as they were nor as they are to be: somebody has changed them since. */
export async function findEdited(root: string, { paths, from, to }: Exchange): Promise<string[]> {
  const edited: string[] = []
  const known = listWithFolders(paths)
  await inParallel(paths, async (path) => {
    const place = join(root, path)
    const isKnown = (await isAlike(place, join(from, path))) || (await isAlike(place, join(to, path)))
    if (!isKnown || ((await readKind(join(to, path))) && (await holdsOthers(root, path, known)))) edited.push(path)
  })
  return edited.sort()
}

/** Whether all of these files are as in this folder. */
export async function isAllAsIn(root: string, paths: readonly string[], folder: string): Promise<boolean> {
  let isAll = true
  await inParallel(paths, async (path) => {
    const [place, copy] = [join(root, path), join(folder, path)]
    const isSame = (await isAlike(place, copy)) && (await readKind(place))?.isProgram === (await readKind(copy))?.isProgram
    if (!isSame) isAll = false
  })
  return isAll
}

/**
 * Each file is either the old or the new one at any moment, so this can be ended anywhere and called again. Rejects at the first one
 * that is neither.
 */
export async function exchangeFiles(root: string, { paths, from, to }: Exchange): Promise<void> {
  const wanted = new Map<string, Kind>()
  await inParallel(paths, async (path) => void wanted.set(path, await readKind(join(to, path))))
  const check = async (path: string) => {
    if (await isAlike(join(root, path), join(from, path))) return
    throw new SpaceError('changes_do_not_apply', `${path} has changed in the meantime.`, { reason: path })
  }
  // A file may take the place of a folder, and the other way round.
  for (const path of paths)
    if (wanted.get(path) === null && (await readKind(join(root, path)))) await removeFile(root, path, () => check(path))
  await inParallel(
    paths.filter((path) => wanted.get(path) !== null),
    async (path) => {
      const [place, copy] = [join(root, path), join(to, path)]
      const { kind, isProgram } = wanted.get(path)!
      if (!(await isAlike(place, copy))) {
        await requireFolder(root, dirname(path))
        const isFile = kind === 'file' && (await readKind(place))?.kind !== 'link'
        if (isFile) await putFile(place, (file) => fill(file, copy), { overwrite: true, check: () => check(path) })
        else await putOther(place, copy, () => check(path))
      }
      const isProgramNow = (await readKind(place))?.isProgram
      if (kind === 'file' && isProgramNow !== isProgram)
        await chmod(place, isProgram ? addRunning((await lstat(place)).mode) : (await lstat(place)).mode & 0o666)
    },
  )
}

/** Whoever may read it may run it, as git has it. */
const addRunning = (mode: number) => (mode & 0o777) | ((mode & 0o444) >> 2)

async function fill(file: Parameters<Parameters<typeof putFile>[1]>[0], copy: string): Promise<void> {
  const source = await open(copy, 'r')
  try {
    for await (const chunk of source.createReadStream({ autoClose: false })) await file.writeFile(chunk as Buffer)
  } finally {
    await source.close()
  }
}

/** A link in the place of a file, or the other way round. */
async function putOther(place: string, copy: string, check: () => Promise<void>): Promise<void> {
  const draft = join(dirname(place), `.morvalen-${randomUUID()}.new`)
  if ((await readKind(copy))?.kind === 'link') await symlink(await readlink(copy), draft)
  else await copyFile(copy, draft)
  await check()
    .then(() => renameOver(draft, place))
    .catch(async (error) => {
      await rm(draft, { force: true })
      throw error
    })
}

/** With the folders that are empty then, as git does it. */
async function removeFile(root: string, path: string, check: () => Promise<void>): Promise<void> {
  await requireFolder(root, dirname(path))
  await check()
  await rm(join(root, path))
  for (let folder = dirname(path); folder !== '.'; folder = dirname(folder)) {
    const isGone = await rmdir(join(root, folder)).then(
      () => true,
      () => false,
    )
    if (!isGone) return
  }
}

/** A folder on the way may have become a link, to somewhere outside the project. */
async function requireFolder(root: string, folder: string): Promise<void> {
  if (folder === '.') return
  await requireFolder(root, dirname(folder))
  const place = join(root, folder)
  await mkdir(place).catch(() => {})
  if ((await realpath(place).catch(() => null)) !== place || !(await lstat(place)).isDirectory()) {
    throw new SpaceError('changes_blocked_by_link', `${folder} is no folder of its own in the project.`)
  }
}
