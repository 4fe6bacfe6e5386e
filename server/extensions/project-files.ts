/*
 * Lets extensions look at, list, read and write files, within the open project or the folders that
 * the user has approved. Each request is first turned into a real path and checked against the
 * granted rights, and only then is the disk touched for the operation. Writing has two more
 * conditions: no other program may run the file by itself, and it must not have changed since the
 * extension last read it. For that, reads and writes leave a digest in a shared map.
 */
import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { extensionLimits, type FileAnswer, type FileRequest } from '../../src/contract/extensions'
import { userConfigFolder } from '../config/places'
import { isMissing } from '../files/file-failures'
import { isBelow, isSameOrBelow, readPath, resolveLinks, writePath } from '../files/paths'
import { type Checkout, findCheckout } from '../git/checkout'
import { findWithheld } from '../git/worktrees/withheld-parts'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { writeFileSafely } from '../storage/json-file'
import type { Extension } from './installed'

/**
 * The folders count anywhere in the path, the files only at its end. "/p/.git/hooks/x" matches,
 * "/p/.github/x" doesn't.
 */
const runByOthers = /(^|[\\/])(\.git|\.opencode|\.husky|\.vscode|\.idea)([\\/]|$)|(^|[\\/])(opencode\.jsonc?|\.envrc)$/i

/** Whether other programs run what lies there. A repository can name any folder for its hooks. */
async function runsByItself(place: string): Promise<boolean> {
  const checkout = await findCheckoutAbove(place)
  // The checkout's own settings are asked with a path relative to its root. Outside of any
  // checkout the pattern alone decides.
  const withheld = checkout ? await findWithheld(checkout.root, [writePath(relative(checkout.root, place))]) : []
  return withheld.length > 0 || runByOthers.test(place)
}

/** The folders on the way may be missing: they are made with the file. */
async function findCheckoutAbove(place: string): Promise<Checkout | null> {
  const folder = dirname(place)
  // Climbs one folder after each failure. The root is its own parent, which ends the search with
  // null.
  return folder === place ? null : findCheckout(folder).catch(() => findCheckoutAbove(folder))
}

/** Files of the project, and of the places outside that the user has approved. */
export class ProjectFiles {
  /** What each extension has read last of a file, so that it writes over nothing that somebody has changed since. */
  readonly #read = new Map<string, string>()

  constructor(private readonly services: Pick<Services, 'workspace' | 'environment'>) {}

  async run({ guest }: Extension, request: FileRequest, directory: string | null): Promise<FileAnswer> {
    const place = await this.#find(guest.granted, guest.ask.filesystem, request.path, directory)
    // The zero character can't occur in a path, so the two parts never run together. One
    // extension's reading says nothing about another's.
    const known = `${guest.filesKey}\0${place}`
    try {
      if (request.op === 'stat') return describe(await stat(place))
      if (request.op === 'list') {
        const entries = await readdir(place, { withFileTypes: true })
        // Links are neither file nor directory here and drop out before the limit cuts the list.
        const shown = entries.filter((entry) => entry.isFile() || entry.isDirectory()).slice(0, extensionLimits.entries)
        return { entries: shown.map((entry) => ({ name: entry.name, kind: entry.isFile() ? 'file' : 'directory' })) }
      }
      if (request.op === 'read') {
        const content = await readSmallFile(place)
        this.#note(known, content)
        return { content }
      }
      if ((await runsByItself(place)) || isSameOrBelow(place, await resolveLinks(userConfigFolder())))
        throw refuse('Extensions may not write files that other programs run by themselves.')
      // Goes through the same checks as reading, so an existing folder, a binary file or one that
      // is too large isn't written over. Only a missing file is fine, as null.
      const former = await readSmallFile(place).catch((error: unknown) => (isMissing(error) ? null : Promise.reject(error)))
      const seen = this.#read.get(known)
      // A missing file counts as empty text. If the extension read "a" and the file has been
      // deleted since, the digests differ and the write is refused. Without an earlier reading
      // there is nothing to compare.
      if (seen !== undefined && seen !== digest(former ?? '')) throw refuse('This file has changed since the extension has read it.')
      await writeFileSafely(place, request.content, await modeOf(place))
      // The extension's own write becomes the known state, or its next write would be refused as a
      // foreign change.
      this.#note(known, request.content)
      return { written: true }
    } catch (error) {
      throw isMissing(error) ? new HttpFailure(404, 'There is no such file.', { code: 'NOT_FOUND' }) : error
    }
  }

  async #find(granted: readonly string[], places: readonly string[], path: string, directory: string | null): Promise<string> {
    const isRelative = !/^([/~\\]|[a-z]:)/i.test(path)
    if (isRelative && !directory) throw new HttpFailure(409, 'No project is open.', { code: 'NO_DIRECTORY' })
    const full = isRelative ? join(directory!, path) : path.replace(/^~(?=[/\\]|$)/, homedir())
    // Links are resolved before any comparison. Otherwise a link inside the project could lead out
    // of it and still look as if it were within.
    const place = await resolveLinks(readPath(full))
    if (await this.#isOurs(place)) throw refuse('This folder belongs to Morvalen itself.')
    const project = directory && (await resolveLinks(readPath(directory)))
    // The project comes first: inside it "files" is the right that counts, and "filesystem"
    // doesn't replace it.
    if (project && isSameOrBelow(place, project) && (await this.services.workspace.contains(place))) {
      if (!granted.includes('files')) throw notGranted('files')
      return place
    }
    if (!granted.includes('filesystem')) throw notGranted('filesystem')
    // The approved folders are resolved in the same way as `place`, since a linked folder would
    // otherwise never match.
    const allowed = await Promise.all(places.map((one) => resolveLinks(resolve(one.replace(/^~(?=[/\\])/, homedir() + sep)))))
    if (!allowed.some((folder) => isSameOrBelow(place, folder))) throw refuse('This place is not among those that the extension may use.')
    return place
  }

  /** Chats and worktrees lie there, too, and are projects like all others. */
  async #isOurs(place: string): Promise<boolean> {
    const { dataDirectory } = this.services.environment
    const [ours, ...others] = await Promise.all(
      [dataDirectory, this.services.workspace.chatsRoot, join(dataDirectory, 'worktrees')].map(resolveLinks),
    )
    // The two exceptions use `isBelow`, so the folders of chats and worktrees themselves stay
    // ours, and only what lies in them is open.
    return isSameOrBelow(place, ours!) && !others.some((folder) => isBelow(place, folder))
  }

  #note(known: string, content: string): void {
    // A map keeps the order of insertion, and setting a known key doesn't move it. Deleting first
    // puts it last, so the entry dropped beyond 10,000 is the one noted longest ago.
    this.#read.delete(known)
    this.#read.set(known, digest(content))
    if (this.#read.size > 10_000) this.#read.delete(this.#read.keys().next().value!)
  }
}

async function readSmallFile(place: string): Promise<string> {
  const stats = await stat(place)
  if (!stats.isFile()) throw refuse('This is no file.')
  // Compared before reading, so that a huge file isn't loaded just to be refused.
  if (stats.size > extensionLimits.file) throw refuse('This file is too large for an extension.')
  const bytes = await readFile(place)
  // Read as text and written back, these would lose letters.
  if (!isUtf8(bytes)) throw refuse('This file is no text in UTF-8.')
  return bytes.toString('utf8')
}

async function modeOf(place: string): Promise<number> {
  // The mask keeps only the permissions: 0o100755 gives 0o755. A file that doesn't exist yet gets
  // 0o644.
  return stat(place).then(
    ({ mode }) => mode & 0o777,
    () => 0o644,
  )
}

function describe(stats: Awaited<ReturnType<typeof stat>>): FileAnswer {
  return { kind: stats.isDirectory() ? 'directory' : 'file', size: Number(stats.size), mtime: Math.round(Number(stats.mtimeMs)) }
}

function digest(content: string): string {
  return createHash('sha256').update(content).digest('base64')
}

function refuse(sentence: string): HttpFailure {
  return new HttpFailure(403, sentence, { code: 'HOST_REJECTED' })
}

/**
 * Shares the status 403 with `refuse`. The code tells a missing right from a forbidden place or
 * file.
 */
function notGranted(right: string): HttpFailure {
  return new HttpFailure(403, `This extension has no right to do that: it lacks "${right}".`, { code: 'NOT_GRANTED' })
}
