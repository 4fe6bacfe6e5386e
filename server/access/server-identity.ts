import { createHash, generateKeyPairSync, type JsonWebKey } from 'node:crypto'
import { join } from 'node:path'
import { z } from 'zod'
import { JsonFile } from '../storage/json-file'

const signingKey = z.object({ kty: z.literal('EC'), crv: z.literal('P-256'), x: z.string(), y: z.string(), d: z.string() })
type SigningKey = z.output<typeof signingKey>

/** What tells this server from all others wherever it can be reached: its signing key, kept in the data folder. */
export type ServerIdentity = {
  readonly serverId: string
  readonly key: SigningKey
  /** Makes it another server for all who know it. */
  renew(): Promise<void>
  /** Whether this server is meant. Its open windows know it by the id that it had when they began. */
  isNamed(serverId: string): boolean
  /** All these, the present one first. */
  listIds(): string[]
}

export async function openServerIdentity(dataDirectory: string): Promise<ServerIdentity> {
  const file = await JsonFile.open<SigningKey | null>(join(dataDirectory, 'identity.json'), null, (raw) => signingKey.parse(raw))
  const names = new Set<string>()
  const renew = async () => {
    file.value = signingKey.parse(generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ format: 'jwk' }))
    names.add(thumbprintOf(file.value))
    await file.save()
  }
  if (file.value) names.add(thumbprintOf(file.value))
  else await renew()
  return {
    get serverId() {
      return thumbprintOf(file.value!)
    },
    get key() {
      return file.value!
    },
    renew,
    isNamed: (serverId) => names.has(serverId),
    listIds: () => [...names].toReversed(),
  }
}

/** RFC 7638: the hash of the public key's members in the order of their names. */
export function thumbprintOf({ crv, kty, x, y }: JsonWebKey): string {
  return createHash('sha256').update(JSON.stringify({ crv, kty, x, y })).digest('base64url')
}
