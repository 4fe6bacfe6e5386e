import { createHash, generateKeyPairSync, type JsonWebKey } from 'node:crypto'
import { join } from 'node:path'
import { z } from 'zod'
import { JsonFile } from '../storage/json-file'

const signingKey = z.object({ kty: z.literal('EC'), crv: z.literal('P-256'), x: z.string(), y: z.string(), d: z.string() })
type SigningKey = z.output<typeof signingKey>
const storedIdentity = signingKey.extend({ formerIds: z.array(z.string()).default([]) })

/** What tells this server from all others wherever it can be reached: its signing key, kept in the data folder. */
export type ServerIdentity = {
  readonly serverId: string
  readonly key: SigningKey
  /** Makes it another server for all who know it. */
  renew(): Promise<void>
  /** Whether this server is meant. Its open windows know it by the id that it had when they began. */
  isNamed(serverId: string): boolean
  /** The id that its data had first, and keeps: what browsers have for this server stays its own. */
  readonly firstId: string
}

export async function openServerIdentity(dataDirectory: string): Promise<ServerIdentity> {
  const path = join(dataDirectory, 'identity.json')
  const file = await JsonFile.open<z.output<typeof storedIdentity> | null>(path, null, (raw) => storedIdentity.parse(raw))
  const listIds = () => (file.value ? [...file.value.formerIds, thumbprintOf(file.value)] : [])
  const renew = async () => {
    const key = signingKey.parse(generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ format: 'jwk' }))
    file.value = { ...key, formerIds: listIds() }
    await file.save()
  }
  if (!file.value) await renew()
  return {
    get serverId() {
      return thumbprintOf(file.value!)
    },
    get key() {
      return file.value!
    },
    renew,
    isNamed: (serverId) => listIds().includes(serverId),
    get firstId() {
      return listIds()[0]!
    },
  }
}

/** RFC 7638: the hash of the public key's members in the order of their names. */
export function thumbprintOf({ crv, kty, x, y }: JsonWebKey): string {
  return createHash('sha256').update(JSON.stringify({ crv, kty, x, y })).digest('base64url')
}
