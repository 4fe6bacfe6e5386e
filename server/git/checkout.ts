import { access, constants, open, realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, relative, resolve } from 'node:path'
import { HttpFailure } from '../http/failure'
import { follow } from '../processes/run-program'
import { readRegularFile } from '../storage/regular-file'
import { startQuestion } from './run/start-git'

export type Checkout = {
  /** The top of the working tree. */
  root: string
  /** Where git keeps what belongs to this checkout alone. */
  ownData: string
  /** Where it keeps what all checkouts of the repository share. */
  sharedData: string
}

/** Looks for it as git does, but mostly without starting git. Null: the folder lies in no working tree. */
export async function findCheckout(folder: string): Promise<Checkout | null> {
  const place = await realpath(folder).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'EACCES' ? noAccess() : folderGone()
  })
  for (let root = place; ; root = dirname(root)) {
    const data = await findData(join(root, '.git'))
    if (data && (await isPartOf(place, { root, ...data }))) return { root, ...data }
    if (root !== dirname(root)) continue
    // Nobody can see what lies in there, or it was removed meanwhile.
    await access(place, constants.X_OK).catch(({ code }: NodeJS.ErrnoException) =>
      Promise.reject(code === 'ENOENT' ? folderGone() : noAccess()),
    )
    return null
  }
}

/** By the folder, and the state of what is tracked. */
const askedInHome = new Map<string, Promise<boolean>>()
/** In milliseconds. One look at a folder asks for it many times. */
const rememberedFor = 5_000

/**
 * The repository of a home folder keeps its user's settings, and ignores the projects beside them. One that has no file in a folder that
 * it ignores is a stranger there: by its rules that would seem empty.
 */
async function isPartOf(place: string, { root, ownData, sharedData }: Checkout): Promise<boolean> {
  if (root !== (await realpath(homedir()).catch(() => null))) return true
  // Its user never wants to see the other files of their home as new ones, let alone commit or discard them.
  if (/^\s*showUntrackedFiles\s*=\s*(?:no|false|off|0)\b/im.test(await readRegularFile(join(sharedData, 'config')).then(String, () => '')))
    return false
  if (root === place) return true
  const index = await stat(join(ownData, 'index')).catch(() => null)
  // Nothing is staged: mostly it was begun there by mistake.
  if (!index || (await countStaged(join(ownData, 'index'))) === 0) return false
  const key = `${index.ctimeMs} ${place}`
  const known = askedInHome.get(key)
  if (known) return known
  // Git calls no folder ignored that has tracked files. This command refuses to take paths as mere names.
  const args = ['check-ignore', '--quiet', '--', `./${relative(root, place)}`]
  const answer = follow(startQuestion(root, args, { variables: { GIT_LITERAL_PATHSPECS: '0' } }), root, {}).then(
    ({ isFine }) => !isFine,
    // Why git can't say it is told by whatever is asked next.
    () => true,
  )
  askedInHome.set(key, answer)
  setTimeout(() => askedInHome.delete(key), rememberedFor).unref()
  return answer
}

async function countStaged(index: string): Promise<number> {
  const file = await open(index)
  // After its sign and version.
  const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 8).finally(() => file.close())
  return buffer.readUInt32BE()
}

/** Variables for a git that starts in the folder itself: it would find what its home folder has all the same. */
export function boundsOf(checkout: Checkout | null): Record<string, string> {
  return checkout ? {} : { GIT_CEILING_DIRECTORIES: homedir() }
}

const folderGone = () => new HttpFailure(404, 'This folder does not exist.', { code: 'folder-gone' })
const noAccess = () => new HttpFailure(403, 'The operating system refused access to this folder.', { code: 'file-os-permission' })

export async function requireCheckout(folder: string): Promise<Checkout> {
  const checkout = await findCheckout(folder)
  if (!checkout) throw new HttpFailure(400, 'This folder is not a git repository.', { code: 'NOT_A_REPOSITORY' })
  return checkout
}

export function holdsNoFiles(): HttpFailure {
  return new HttpFailure(409, 'This is a bare repository: it has commits, but no files to work on. Clone it, and open the clone.', {
    code: 'bare-repository',
  })
}

/** The names that a caller's folder has for its checkout: links on the way to it stay what they are. */
export async function nameFromFolder({ root }: Checkout, folder: string): Promise<{ root: string; pathInRoot: string }> {
  const pathInRoot = relative(root, await realpath(folder))
  for (let above = folder; ; above = dirname(above)) {
    if ((await realpath(above)) === root) return { root: above, pathInRoot }
    // The folder itself is a link that leads past the root.
    if (above === dirname(above)) return { root, pathInRoot }
  }
}

/** The main checkout has a folder of this name. In a worktree or submodule it is a file that names one elsewhere. */
async function findData(mark: string): Promise<Omit<Checkout, 'root'> | null> {
  const kind = await stat(mark).catch(() => null)
  if (!kind) return null
  const named = kind.isDirectory() ? '.' : /^gitdir: (.+)/.exec(await readRegularFile(mark).then(String, () => ''))?.[1]
  if (!named) return null
  const data = kind.isDirectory() ? mark : resolve(dirname(mark), named.trim())
  // All at once: every question to git waits for this.
  const [hasHead, ownData, shared] = await Promise.all([
    stat(join(data, 'HEAD')).then(
      () => true,
      () => false,
    ),
    realpath(data).catch(() => null),
    readRegularFile(join(data, 'commondir')).then(
      (name) => String(name).trim(),
      () => null,
    ),
  ])
  if (!hasHead || !ownData) return null
  return { ownData, sharedData: shared === null ? ownData : await realpath(resolve(ownData, shared)).catch(() => ownData) }
}
