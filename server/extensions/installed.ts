import { createHash, randomBytes } from 'node:crypto'
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { z } from 'zod'
import {
  type Capability,
  type ExtensionAsk,
  extensionAsk,
  extensionManifestName,
  type Guest,
  guestNeedsApproval,
  isGuestActive,
  type UnreadableGuest,
} from '../../src/contract/extensions'
import { oneAtATime } from '../../src/lib/in-turn'
import { isRecord } from '../../src/lib/is-record'
import { isTooDeep } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Environment } from '../environment'
import type { Log } from '../log'
import { JsonFile } from '../storage/json-file'
import { covers, describeManifest, keyOfAsk, type Manifest, manifestSchema, namedFiles, readAsk } from './manifest'
import { installRefusal, manifestMissing, type PackageFile } from './package-source'
import { findSockets } from './sockets'
import { isOlder } from './versions'

const source = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('git'), url: z.string() }),
  z.object({ kind: z.literal('path'), path: z.string() }),
  z.object({ kind: z.literal('upload') }),
])
export type PackageSource = z.infer<typeof source>

const installed = z.object({
  id: z.string(),
  source,
  /** As it was read. A later version of Morvalen may no longer take it. */
  manifest: z.unknown(),
  /** Of its files, below the folder of all packages; in addresses the secret that opens them. */
  folder: z.string(),
  /** Of what it keeps, beside that one. It outlives updates. */
  dataFolder: z.string(),
  enabled: z.boolean(),
  /** What the user has named in place of the sockets that it looks for, by their ids. */
  sockets: z.record(z.string(), z.string()).optional(),
  /** All that the user was shown at the last approval; null: nothing is approved. */
  approved: extensionAsk.nullable(),
  /** A newer version that asks for more. It takes the place of this one once that is approved. */
  waiting: z.object({ manifest: z.unknown(), folder: z.string() }).optional(),
  /** At its source. */
  newer: z.object({ version: z.string(), foundAt: z.number() }).nullable(),
})
type Installed = z.infer<typeof installed>

/** An installed extension with what its manifest says. */
export type Extension = { guest: Guest; manifest: Manifest; folder: string; dataFolder: string }

/** Parts of our own addresses. */
const reservedIds = new Set(['files', 'upload', 'updates', 'oauth', 'morvalen'])

/**
 * The extensions of this server. Each installation has a folder of its own, and counts once the list names it: whatever is cut off
 * before leaves the one that was there as it is.
 */
export class InstalledExtensions {
  readonly #inTurn = oneAtATime()
  readonly #listeners = new Set<(id: string) => void>()
  /** What was replaced last of each, until the server ends: pages of it that are open may still load files. */
  readonly #former = new Map<string, Extension>()

  private constructor(
    private readonly root: string,
    private readonly environment: Pick<Environment, 'version' | 'policy'>,
    private readonly file: JsonFile<Installed[]>,
  ) {}

  static async open(environment: Pick<Environment, 'dataDirectory' | 'version' | 'policy'>, log: Log): Promise<InstalledExtensions> {
    const root = join(environment.dataDirectory, 'extensions')
    const file = await JsonFile.open<Installed[]>(join(root, 'installed.json'), [], z.array(installed).parse)
    const extensions = new InstalledExtensions(root, environment, file)
    // What an installation or removal has left that was cut off.
    await extensions.#clearFolders().catch((error: unknown) => log.warn('extensions', 'Left folders could not be removed.', error))
    return extensions
  }

  list(): { guests: Guest[]; unreadable: UnreadableGuest[] } {
    const all = this.file.value.map((one) => ({ one, extension: this.#read(one) }))
    return {
      guests: all.flatMap(({ extension }) => extension?.guest ?? []),
      unreadable: all
        .filter(({ extension }) => !extension)
        .map(({ one: { id, manifest, dataFolder } }) => {
          const name = isRecord(manifest) && typeof manifest.name === 'string' ? manifest.name : undefined
          return { id, name, storageId: storageIdOf(dataFolder) }
        }),
    }
  }

  get(id: string): Extension | null {
    const one = this.file.value.find((other) => other.id === id)
    return one ? this.#read(one) : null
  }

  /** What may run now. Refuses everything else, and what lacks this right. */
  require(id: string, right?: Capability): Extension {
    const extension = this.get(id)
    if (!extension) throw new HttpFailure(404, 'There is no such extension.', { code: 'DISABLED' })
    if (!isGuestActive(extension.guest)) {
      const { isBlocked } = extension.guest
      const reason = isBlocked
        ? 'is forbidden on this machine'
        : guestNeedsApproval(extension.guest)
          ? 'awaits the approval of what it asks for'
          : 'is switched off'
      throw new HttpFailure(403, `This extension ${reason}.`, { code: 'DISABLED' })
    }
    if (right && !extension.guest.granted.includes(right)) {
      throw new HttpFailure(403, `This extension has no right to do that: it lacks "${right}".`, { code: 'NOT_GRANTED' })
    }
    return extension
  }

  /** The folder of a package whose pages may be shown. */
  findFiles(key: string): Extension | null {
    const one = this.file.value.find(({ folder }) => folder === key)
    return one ? this.#read(one) : ([...this.#former.values()].find(({ guest }) => guest.filesKey === key) ?? null)
  }

  /** Called when one was installed, removed, switched or approved, with its id. */
  onChange(listener: (id: string) => void): void {
    this.#listeners.add(listener)
  }

  /** `expected`: only this one, as for an update. `isArchive`: one file, wherever it lay. */
  install(
    files: readonly PackageFile[],
    from: PackageSource,
    options: { replace: boolean; expected?: string; isArchive?: boolean },
  ): Promise<{ extension: Extension; isNew: boolean }> {
    return this.#inTurn(async () => {
      if (this.environment.policy) throw installRefusal('enterprise-mode')
      const manifest = this.#check(files)
      if (options.expected && manifest.id !== options.expected) {
        throw installRefusal('invalid-manifest', `The package at this source is "${manifest.id}" by now.`)
      }
      const before = this.file.value.find(({ id }) => id === manifest.id)
      if (before && !options.replace) throw installRefusal('already-installed', undefined, { id: manifest.id })
      // The package of somebody else begins with nothing of what this one had.
      const kept = before && JSON.stringify(before.source) === JSON.stringify(from) ? before : null
      // Nobody can tell who has made an archive: the user decides again.
      const keepsRights = kept !== null && !options.isArchive
      const [folder, newDataFolder] = [randomName(), randomName()]
      const next = {
        id: manifest.id,
        source: from,
        manifest: parseManifestText(files),
        folder,
        dataFolder: kept?.dataFolder ?? newDataFolder,
        sockets: kept?.sockets,
        newer: null,
      }
      let isWaiting = false
      try {
        await this.#write(join(this.root, folder), files, manifest)
        await this.file.change((all) => {
          // The extension may have been switched off, or lost its rights, while its files were written.
          const now = all.find(({ id }) => id === next.id)
          const running = keepsRights && now ? this.#read(now)?.guest : undefined
          isWaiting = running !== undefined && !guestNeedsApproval(running) && !isApproved(now!.approved, readAsk(manifest))
          const entry: Installed = isWaiting
            ? { ...now!, newer: null, waiting: { manifest: next.manifest, folder } }
            : { ...next, enabled: now?.enabled ?? true, approved: keepsRights && now ? now.approved : null }
          return now ? all.map((one) => (one === now ? entry : one)) : [...all, entry]
        })
      } catch (error) {
        await rm(join(this.root, folder), { recursive: true, force: true }).catch(() => {})
        const { code = '' } = error as NodeJS.ErrnoException
        if (/^(EEXIST|ENOTDIR|EISDIR)$/.test(code))
          throw installRefusal('extract-failed', 'Two files of this package would have the same name.')
        // None of these is about what was to be installed.
        throw /^(ENOENT|EACCES|EPERM|EROFS)$/.test(code) ? new HttpFailure(507, 'The server cannot write its data.') : error
      }
      this.#tell(manifest.id)
      if (before?.waiting) await this.#removeFolder(before.waiting.folder)
      if (before && !isWaiting) await this.#retire(before, kept !== null)
      if (before && !kept) await this.#removeFolder(before.dataFolder)
      return { extension: this.get(manifest.id)!, isNew: before === undefined }
    })
  }

  remove(id: string): Promise<void> {
    return this.#inTurn(async () => {
      const one = this.file.value.find((other) => other.id === id)
      if (!one) throw new HttpFailure(404, 'There is no such extension.', { code: 'not-found' })
      await this.file.change((all) => all.filter((other) => other !== one))
      this.#tell(id)
      await this.#retire(one, false)
      if (one.waiting) await this.#removeFolder(one.waiting.folder)
      await this.#removeFolder(one.dataFolder)
    })
  }

  /** Null: it is looked for again. */
  setSocket(id: string, socket: string, path: string | null): Promise<void> {
    if (!this.get(id)?.guest.socketBindings.some((binding) => binding.id === socket))
      throw new HttpFailure(404, 'There is no such socket.', { code: 'not-found' })
    return this.#change(id, (one) => {
      const { [socket]: _former, ...others } = one.sockets ?? {}
      return { ...one, sockets: path === null ? others : { ...others, [socket]: path } }
    })
  }

  setEnabled(id: string, enabled: boolean): Promise<void> {
    return this.#change(id, (one) => ({ ...one, enabled }))
  }

  /** `askKey`: of what the user has seen. Anything else needs another look. */
  approve(id: string, granted: readonly Capability[], askKey: string): Promise<void> {
    return this.#inTurn(async () => {
      const before = this.file.value.find((one) => one.id === id)
      await this.#change(id, ({ waiting, ...one }) => {
        const isForWaiting = waiting !== undefined && keyOfAsk(manifestSchema.parse(waiting.manifest)) === askKey
        const next = isForWaiting ? { ...one, ...waiting, newer: null } : { ...one, waiting }
        const manifest = manifestSchema.parse(next.manifest)
        if (keyOfAsk(manifest) !== askKey)
          throw new HttpFailure(409, 'This extension has changed meanwhile. Look at what it asks for again.', { code: 'changed' })
        const ask = readAsk(manifest)
        return {
          ...next,
          approved: granted.length === 0 ? null : { ...ask, capabilities: ask.capabilities.filter((asked) => granted.includes(asked)) },
        }
      })
      const isReplaced = before && !this.file.value.some(({ folder }) => folder === before.folder)
      if (isReplaced) await this.#retire(before, true)
    })
  }

  noteNewer(id: string, version: string | null): Promise<void> {
    return this.#change(id, (one) => ({ ...one, newer: version === null ? null : { version, foundAt: Date.now() } }))
  }

  sourceOf(id: string): PackageSource | null {
    return this.file.value.find((one) => one.id === id)?.source ?? null
  }

  async #change(id: string, update: (one: Installed) => Installed): Promise<void> {
    if (!this.file.value.some((one) => one.id === id)) throw new HttpFailure(404, 'There is no such extension.', { code: 'not-found' })
    await this.file.change((all) => all.map((one) => (one.id === id ? update(one) : one)))
    this.#tell(id)
  }

  #tell(id: string): void {
    for (const listener of this.#listeners) listener(id)
  }

  #read(one: Installed): Extension | null {
    const parsed = manifestSchema.safeParse(one.manifest)
    if (!parsed.success || isOlder(this.environment.version, parsed.data.hostVersion)) return null
    const manifest = parsed.data
    const ask = readAsk(manifest)
    const granted = isApproved(one.approved, ask) ? ask.capabilities : []
    const waiting = manifestSchema.safeParse(one.waiting?.manifest).data
    const guest: Guest = {
      ...describeManifest(manifest),
      source: one.source.kind,
      origin: one.source.kind === 'git' ? { url: withoutSecrets(one.source.url) } : undefined,
      path: one.source.kind === 'path' ? one.source.path : undefined,
      update: one.newer ? { version: one.newer.version } : undefined,
      waiting: waiting && { version: waiting.version, ask: readAsk(waiting), askKey: keyOfAsk(waiting) },
      enabled: one.enabled,
      isBlocked: Boolean(this.environment.policy),
      storageId: storageIdOf(one.dataFolder),
      filesKey: one.folder,
      granted,
      socketBindings: findSockets(manifest.contributes.service?.sockets ?? [], one.sockets),
    }
    return { guest, manifest, folder: join(this.root, one.folder), dataFolder: join(this.root, one.dataFolder) }
  }

  #check(files: readonly PackageFile[]): Manifest {
    const parsed = manifestSchema.safeParse(parseManifestText(files))
    if (!parsed.success) {
      const [issue] = parsed.error.issues
      const place = issue?.path.join('.')
      throw installRefusal('invalid-manifest', `${extensionManifestName} has a mistake${place ? ` at "${place}"` : ''}: ${issue?.message}`)
    }
    const { id, hostVersion } = parsed.data
    if (reservedIds.has(id)) throw installRefusal('reserved-id', `No extension may be called "${id}".`)
    if (isOlder(this.environment.version, hostVersion)) {
      throw installRefusal('host-too-old', `This extension needs Morvalen ${hostVersion} or newer.`, { required: hostVersion })
    }
    const there = new Set(files.map(({ path }) => path))
    const missing = namedFiles(parsed.data).find((path) => !there.has(path))
    if (missing)
      throw installRefusal('missing-build', `The package has no "${missing}", which its manifest names. It may have to be built first.`)
    return parsed.data
  }

  async #write(folder: string, files: readonly PackageFile[], { contributes: { service } }: Manifest): Promise<void> {
    // Some archives don't say which of their files are programs.
    const program = service?.command[0]?.replace(/^\.\//, '')
    for (const { path, content, isExecutable } of files) {
      if (!isPlainPath(path)) throw installRefusal('extract-failed', `The file name "${path.slice(0, 200)}" can't be used.`)
      const place = join(folder, path)
      await mkdir(dirname(place), { recursive: true, mode: 0o700 })
      await writeFile(place, content, { mode: isExecutable || path === program ? 0o700 : 0o600, flag: 'wx' })
    }
  }

  /** `mayGoOn`: what is open of it. */
  async #retire(one: Installed, mayGoOn: boolean): Promise<void> {
    const [former, extension] = [this.#former.get(one.id), mayGoOn ? this.#read(one) : null]
    if (extension) this.#former.set(one.id, extension)
    else this.#former.delete(one.id)
    if (former) await this.#removeFolder(former.guest.filesKey)
    if (!extension) await this.#removeFolder(one.folder)
  }

  /** A program of it may still hold its files open; then the next start removes them. */
  async #removeFolder(folder: string): Promise<void> {
    await rm(join(this.root, folder), { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  }

  async #clearFolders(): Promise<void> {
    const known = new Set(this.file.value.flatMap(({ folder, dataFolder, waiting }) => [folder, dataFolder, waiting?.folder]))
    const entries = await readdir(this.root, { withFileTypes: true }).catch(() => [])
    // A list that could not be read may have named more than is known now.
    if (entries.some(({ name }) => name.startsWith('installed.json.damaged'))) return
    for (const entry of entries) {
      if (entry.isDirectory() && !known.has(entry.name)) await rm(join(this.root, entry.name), { recursive: true, force: true })
    }
  }
}

function isApproved(approved: ExtensionAsk | null, ask: ExtensionAsk): boolean {
  return ask.capabilities.length === 0 || (approved !== null && covers(approved, ask))
}

/** Devices keep their part for as long as the server keeps its own. */
function storageIdOf(dataFolder: string): string {
  return createHash('sha256').update(dataFolder).digest('base64url').slice(0, 22)
}

function randomName(): string {
  return randomBytes(24).toString('hex')
}

function parseManifestText(files: readonly PackageFile[]): unknown {
  const file = files.find(({ path }) => path === extensionManifestName)
  if (!file) throw manifestMissing()
  let manifest: unknown
  try {
    manifest = JSON.parse(new TextDecoder().decode(file.content))
  } catch (error) {
    throw installRefusal('invalid-manifest', `${extensionManifestName} is not valid JSON: ${(error as Error).message}`)
  }
  // The list of all extensions could not be written or read any more.
  if (isTooDeep(manifest)) throw installRefusal('invalid-manifest', `${extensionManifestName} is nested too deeply.`)
  return manifest
}

/** Whether a path stays below its folder on every system. */
function isPlainPath(path: string): boolean {
  return path.length < 1_000 && path.split('/').every((name) => /^[^\\:\0]+$/.test(name) && !/^\.*$/.test(name) && !/[. ]$/.test(name))
}

/** People put passwords into addresses. */
function withoutSecrets(address: string): string {
  return address.replace(/^(\w+:\/\/)[^/]*@/, '$1')
}
