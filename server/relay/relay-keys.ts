import { createHash, generateKeyPairSync } from 'node:crypto'
import { constants } from 'node:fs'
import { type FileHandle, open, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { relayPublicKey } from '../../src/contract/devices'
import { fromBase64Url } from '../../src/lib/base64url'
import { oneAtATime } from '../../src/lib/in-turn'
import { importPrivateKey } from '../../src/lib/relay/channel-keys'
import { JsonFile } from '../storage/json-file'

const encryptionKey = relayPublicKey.extend({ d: z.string() })
type EncryptionKey = z.output<typeof encryptionKey>

const markLength = 16
const numberLength = 32

/** Empty marks at the end of the file. While there are some, devices get in though the disk is full: somebody has to make room. */
const unusedMark = '\0'.repeat(markLength)
const leastUnused = 256
const reserve = Buffer.alloc(1024 * markLength)

/** The key by which devices know this server behind the relay, and what makes a recording of it worthless. */
export class RelayKeys {
  readonly #served = new Set<string>()
  readonly #inTurn = oneAtATime()

  private constructor(
    private readonly file: JsonFile<EncryptionKey | null>,
    private readonly servedPath: string,
    served: Buffer,
  ) {
    for (let start = 0; start + markLength <= served.length; start += markLength) {
      const mark = served.toString('latin1', start, start + markLength)
      if (mark !== unusedMark) this.#served.add(mark)
    }
  }

  static async open(dataDirectory: string): Promise<RelayKeys> {
    const file = await JsonFile.open<EncryptionKey | null>(join(dataDirectory, 'relay-key.json'), null, (raw) => encryptionKey.parse(raw))
    const servedPath = join(dataDirectory, 'relay-connections')
    const served = await readFile(servedPath).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return Buffer.alloc(0)
      throw error
    })
    const keys = new RelayKeys(file, servedPath, served)
    if (!file.value) await keys.renew()
    return keys
  }

  get publicKey(): z.output<typeof relayPublicKey> {
    return relayPublicKey.parse(this.file.value)
  }

  importPrivateKey(): Promise<CryptoKey> {
    return importPrivateKey(this.file.value!)
  }

  async renew(): Promise<void> {
    this.file.value = encryptionKey.parse(generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ format: 'jwk' }))
    await this.file.save()
    // Recordings made with the old key can't be read with the new one.
    this.#served.clear()
    await rm(this.servedPath, { force: true })
  }

  /**
   * Whether a connection with this key and nonce is a new one. The relay could send a recorded one again, and with it what
   * somebody asked for long ago; so each is written down before it is answered.
   */
  admit({ x }: JsonWebKey, nonce: string): Promise<boolean> {
    return this.#inTurn(async () => {
      const numbers = [fromBase64Url(x ?? ''), fromBase64Url(nonce)]
      if (numbers.some(({ length }) => length !== numberLength)) return false
      // Without `y`: two keys that differ only in its sign lead to the same secret.
      const mark = createHash('sha256').update(Buffer.concat(numbers)).digest().subarray(0, markLength)
      const name = mark.toString('latin1')
      if (this.#served.has(name)) return false
      const file = await open(this.servedPath, constants.O_RDWR | constants.O_CREAT, 0o600)
      try {
        await this.#makeRoom(file)
        await file.write(mark, 0, markLength, this.#served.size * markLength)
        await file.datasync()
      } finally {
        await file.close()
      }
      this.#served.add(name)
      return true
    })
  }

  async #makeRoom(file: FileHandle): Promise<void> {
    const { size } = await file.stat()
    const unused = Math.floor(size / markLength) - this.#served.size
    if (unused >= leastUnused) return
    await file.write(reserve, 0, reserve.length, this.#served.size * markLength).catch((error) => {
      if (unused < 1) throw error
    })
  }
}
