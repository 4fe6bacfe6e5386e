import { randomUUID } from 'node:crypto'
import { chmod, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { z } from 'zod'
import type { FoundSshKey, SshKey } from '../../../src/contract/git-identities'
import { HttpFailure } from '../../http/failure'
import { draftOf, JsonFile } from '../../storage/json-file'
import { readRegularFile } from '../../storage/regular-file'
import { readHostOptions } from './host-options'
import { readKey } from './read-key'
import { quote, runSsh } from './run-ssh'

const entrySchema = z.object({ id: z.string(), label: z.string(), fingerprint: z.string(), addedAt: z.number() })
type Entry = z.output<typeof entrySchema>

const candidateLifetime = 10 * 60_000
const mostFound = 50
const mostKept = 32
const largestKey = 64 * 1024
/** Somebody may still be filling in the identity that it was imported for. */
const graceTime = 60 * 60_000

/** What the other rooms know of the keys. */
export type SshKeys = {
  has(id: string): boolean
  /** The ssh that git is to start for these addresses: with this key and no other. */
  commandFor(id: string, addresses: readonly string[]): Promise<string>
}

/** Copies of private keys that identities use. Only their names and fingerprints are ever told. */
export class SshKeyStore implements SshKeys {
  readonly #candidates = new Map<string, { path: string; label: string; fingerprint: string; foundAt: number }>()

  private constructor(
    private readonly folder: string,
    private readonly file: JsonFile<Entry[]>,
  ) {}

  static async open(dataDirectory: string): Promise<SshKeyStore> {
    const file = await JsonFile.open<Entry[]>(join(dataDirectory, 'ssh-keys.json'), [], z.array(entrySchema).parse)
    return new SshKeyStore(join(dataDirectory, 'ssh-keys'), file)
  }

  has(id: string): boolean {
    return this.file.value.some((entry) => entry.id === id)
  }

  async isSupported(): Promise<boolean> {
    return !(await runSsh('ssh', ['-V'])).isMissing
  }

  list(): Promise<SshKey[]> {
    return Promise.all(
      this.file.value.map(async ({ id, label, fingerprint }) => {
        const read = await readKey(this.#pathOf(id))
        const problem = 'problem' in read ? 'unreadable' : read.fingerprint === fingerprint ? null : 'changed'
        return { id, label, fingerprint, problem }
      }),
    )
  }

  /** Looks through the user's own keys. */
  async discover(): Promise<{ found: FoundSshKey[]; isCut: boolean }> {
    const folder = join(homedir(), '.ssh')
    const names = (await readdir(folder).catch(() => [])).toSorted()
    const keys: string[] = []
    for (const [id, { foundAt }] of this.#candidates) if (Date.now() - foundAt > candidateLifetime) this.#candidates.delete(id)
    for (const name of names) if (await isPrivateKey(join(folder, name))) keys.push(name)
    const found = await Promise.all(keys.slice(0, mostFound).map((name) => this.#look(join(folder, name), name)))
    return { found, isCut: keys.length > mostFound }
  }

  async #look(path: string, name: string): Promise<FoundSshKey> {
    // Ssh itself refuses such a key.
    const isOpen = process.platform !== 'win32' && ((await stat(path)).mode & 0o077) !== 0
    if (isOpen) return { label: name, problem: 'insecure-permissions' }
    const key = await readKey(path)
    if ('problem' in key) return { label: name, problem: key.problem === 'passphrase' ? 'passphrase' : 'unreadable' }
    const { fingerprint, comment } = key
    const label = comment ? `${name} (${comment})` : name
    const candidateId = randomUUID()
    this.#candidates.set(candidateId, { path, label, fingerprint, foundAt: Date.now() })
    return { label, fingerprint, candidateId }
  }

  /** Keeps a copy of exactly the key whose fingerprint the user has seen. `isUsed` tells which ones may not make room. */
  async import(candidateId: string, fingerprint: string, isUsed: (id: string) => boolean): Promise<string> {
    const candidate = this.#candidates.get(candidateId)
    if (!candidate || Date.now() - candidate.foundAt > candidateLifetime) {
      throw new HttpFailure(409, 'Too much time has passed since the keys were listed. Look for them again.', { code: 'candidate-expired' })
    }
    const known = this.file.value.find((entry) => entry.fingerprint === fingerprint)
    const held = known && (await readKey(this.#pathOf(known.id)))
    if (held && 'fingerprint' in held && held.fingerprint === fingerprint) return known.id
    await this.dropUnused(isUsed)
    if (this.file.value.length >= mostKept) {
      throw new HttpFailure(409, `${mostKept} keys are in use already. Delete an identity that you no longer need.`, {
        code: 'inventory-full',
      })
    }
    const id = known?.id ?? randomUUID()
    await this.#copy(candidate.path, id, fingerprint)
    if (!known) await this.file.change((entries) => [...entries, { id, label: candidate.label, fingerprint, addedAt: Date.now() }])
    return id
  }

  async #copy(from: string, id: string, fingerprint: string): Promise<void> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 })
    const draft = draftOf(this.#pathOf(id))
    try {
      const content = await readRegularFile(from)
      const file = await open(draft, 'wx', 0o600)
      await file.writeFile(content).finally(() => file.close())
      await chmod(draft, 0o600)
      const key = await readKey(draft)
      if ('problem' in key || key.fingerprint !== fingerprint) {
        throw new HttpFailure(409, 'This file holds another key by now. Look for the keys again.', { code: 'candidate-changed' })
      }
      await rename(draft, this.#pathOf(id))
    } finally {
      await rm(draft, { force: true })
    }
  }

  async dropUnused(isUsed: (id: string) => boolean): Promise<void> {
    const isKept = ({ id, addedAt }: Entry) => isUsed(id) || Date.now() - addedAt < graceTime
    const dropped = this.file.value.filter((entry) => !isKept(entry))
    if (dropped.length === 0) return
    await this.file.change((entries) => entries.filter((entry) => !dropped.includes(entry)))
    await Promise.all(dropped.map(({ id }) => rm(this.#pathOf(id), { force: true })))
  }

  async commandFor(id: string, addresses: readonly string[]): Promise<string> {
    const path = this.#pathOf(id)
    if (!this.has(id) || !(await stat(path).catch(() => null))) {
      throw new HttpFailure(409, 'The ssh key of this identity is gone. Choose another one for it in the settings.', {
        code: 'AUTHENTICATION_REQUIRED',
      })
    }
    const options = [
      'IdentitiesOnly=yes',
      'IdentityAgent=none',
      'PreferredAuthentications=publickey',
      'BatchMode=yes',
      'StrictHostKeyChecking=yes',
      ...(await readHostOptions(addresses)),
    ]
    // The user's own configuration may name more keys, and ssh would try them all.
    return ['ssh', '-F', 'none', '-i', quote(path), ...options.flatMap((option) => ['-o', quote(option)])].join(' ')
  }

  #pathOf(id: string): string {
    return join(this.folder, id)
  }
}

async function isPrivateKey(path: string): Promise<boolean> {
  const kind = await stat(path).catch(() => null)
  if (!kind?.isFile() || kind.size > largestKey) return false
  return /^-----BEGIN [A-Z ]*PRIVATE KEY-----/.test(await readRegularFile(path).then(String, () => ''))
}
