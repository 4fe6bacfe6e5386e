import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { z } from 'zod'
import type { NetworkOperation } from '../contract/git-network'

// An operation is noted in the browser before it runs. A page that reloads in the middle then still knows of it, and no second
// one starts beside it. Servers and addresses are noted only as digests.

const storageKey = 'morvalen.gitNetworkOperations.v1'
const longestDocument = 256 * 1024
const capacity = 64

const text = z.string().min(1)
const referenceSchema = z.object({
  runtimeKey: text,
  runtimeIdentity: z.object({ id: text, platform: text }),
  /** Null for a clone. */
  repositoryId: text.nullable(),
  operationId: text,
  operation: text,
  targetDigest: text,
})
export type NetworkOperationReference = z.output<typeof referenceSchema>
const documentSchema = z.object({ version: z.literal(1), references: z.array(referenceSchema) })

export class NetworkOperationStoreError extends Error {
  constructor(readonly problem: 'storage' | 'capacity' | 'pending') {
    super(`Network operation refused: ${problem}`)
  }
}

const sha256Hex = (value: string) => bytesToHex(sha256(utf8ToBytes(value)))

function referenceTo(runtimeKey: string, { runtimeIdentity, operationId, target }: NetworkOperation): NetworkOperationReference {
  const digests = { runtimeKey: sha256Hex(runtimeKey), targetDigest: sha256Hex(JSON.stringify(target)) }
  return referenceSchema.parse({ ...digests, runtimeIdentity, repositoryId: null, operationId, operation: target.operation })
}

/** All windows share the notes, so they are read anew for every question. */
export function createNetworkOperationStore(getStorage: () => Pick<Storage, 'getItem' | 'setItem'>) {
  /** A damaged document names no operation that could be asked for, and must not stop all later ones. */
  function read(): NetworkOperationReference[] {
    try {
      const stored = getStorage().getItem(storageKey) ?? ''
      return stored.length > longestDocument ? [] : documentSchema.parse(JSON.parse(stored)).references
    } catch {
      return []
    }
  }

  function write(references: NetworkOperationReference[]): void {
    try {
      getStorage().setItem(storageKey, JSON.stringify({ version: 1, references }))
    } catch {
      throw new NetworkOperationStoreError('storage')
    }
  }

  /** The clone of this server whose end this browser has not seen. */
  function findClone(runtimeKey: string): NetworkOperationReference | undefined {
    const digest = sha256Hex(runtimeKey)
    return read().find((reference) => reference.runtimeKey === digest && reference.repositoryId === null)
  }

  function assertFree(runtimeKey: string): void {
    if (findClone(runtimeKey)) throw new NetworkOperationStoreError('pending')
    if (read().length >= capacity) throw new NetworkOperationStoreError('capacity')
  }

  return {
    findClone,
    assertFree,
    remember(runtimeKey: string, operation: NetworkOperation): void {
      assertFree(runtimeKey)
      write([...read(), referenceTo(runtimeKey, operation)])
    },
    matches(reference: NetworkOperationReference, runtimeKey: string, operation: NetworkOperation): boolean {
      return JSON.stringify(reference) === JSON.stringify(referenceTo(runtimeKey, operation))
    },
    forget(operationId: string): void {
      write(read().filter((reference) => reference.operationId !== operationId))
    },
  }
}

export const networkOperationStore = createNetworkOperationStore(() => localStorage)
