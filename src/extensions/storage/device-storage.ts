import type { StorageAnswer, StorageRequest } from '../../contract/extensions'
import { ExtensionHostError } from '../frames/frame-messages'
import { changeNamespace, failed, lookUp, type Namespace, readNamespace, sumOf } from './namespace'

// What extensions keep on this device, apart for each server and installation. The sum over all of them lies beside it, and every change
// writes both at once: windows that write at the same time wait for each other.

const [namespaces, totals] = ['namespaces', 'totals']
const totalKey = 'all'

export type DeviceIdentity = { runtimeKey: string; storageId: string }

const keyOf = ({ runtimeKey, storageId }: DeviceIdentity) => JSON.stringify([runtimeKey, storageId])

export function hasDeviceStorage(): boolean {
  return typeof indexedDB !== 'undefined'
}

/** `isAllowed`: still when it counts, right before something is written or answered. */
export async function runDeviceStorageRequest(
  identity: DeviceIdentity,
  request: StorageRequest,
  isAllowed: () => boolean,
): Promise<StorageAnswer> {
  const key = keyOf(identity)
  const check = () => {
    if (!isAllowed()) throw failed('Device storage authorization changed.')
  }
  if (request.op === 'get' || request.op === 'keys') {
    const answer = await transact('readonly', async (store) =>
      lookUp(readNamespace(key, await read<Namespace>(store(namespaces), key)), request),
    )
    check()
    return answer
  }
  return transact('readwrite', async (store) => {
    const [record, total] = await Promise.all([read<Namespace>(store(namespaces), key), read<number>(store(totals), totalKey)])
    const next = changeNamespace(key, record, total ?? 0, request)
    check()
    if (next.record) store(namespaces).put(next.record, key)
    else store(namespaces).delete(key)
    store(totals).put(next.total, totalKey)
    return { storage: true, op: request.op }
  })
}

/** Once in each window, in case that an earlier version has left a wrong sum. */
let isCounted = false

/** Removes what belonged to extensions that this server no longer has. `asOf`: when it was asked which those are. */
export async function clearDeviceStorage(runtimeKey: string, known: readonly string[], asOf: number): Promise<void> {
  const isWanted = new Set(known.map((storageId) => keyOf({ runtimeKey, storageId })))
  await transact('readwrite', async (store) => {
    const keys = await settle(store(namespaces).getAllKeys())
    const gone = keys.map(String).filter((key) => (JSON.parse(key) as string[])[0] === runtimeKey && !isWanted.has(key))
    if (gone.length === 0 && isCounted) return
    for (const key of gone) {
      const record = await read<Namespace>(store(namespaces), key)
      // An extension that was installed meanwhile has begun to write.
      if (record && !(record.changedAt >= asOf)) store(namespaces).delete(key)
    }
    store(totals).put(sumOf(await settle<Namespace[]>(store(namespaces).getAll())), totalKey)
  })
  isCounted = true
}

/** Either all of it happens, or nothing. The work may wait for nothing but the database. */
async function transact<Result>(
  mode: IDBTransactionMode,
  work: (store: (name: string) => IDBObjectStore) => Promise<Result>,
): Promise<Result> {
  if (!hasDeviceStorage()) throw new ExtensionHostError('UNSUPPORTED', 'Device storage is unavailable for this installation.')
  const database = await open()
  try {
    const transaction = database.transaction([namespaces, totals], mode)
    const ended = new Promise<void>((resolve, reject) => {
      transaction.addEventListener('complete', () => resolve())
      transaction.addEventListener('abort', () => reject(transaction.error ?? failed('Device storage was not written.')))
    })
    ended.catch(() => {})
    try {
      const result = await work((name) => transaction.objectStore(name))
      await ended
      return result
    } catch (error) {
      if (mode === 'readwrite') stop(transaction)
      throw error
    }
  } finally {
    database.close()
  }
}

function stop(transaction: IDBTransaction): void {
  try {
    transaction.abort()
  } catch {
    // The transaction has ended by itself.
  }
}

function open(): Promise<IDBDatabase> {
  const request = indexedDB.open('morvalen-extensions', 1)
  request.addEventListener('upgradeneeded', () => [namespaces, totals].forEach((name) => request.result.createObjectStore(name)))
  return settle(request)
}

function read<Value>(store: IDBObjectStore, key: string): Promise<Value | undefined> {
  return settle<Value | undefined>(store.get(key))
}

function settle<Value>(request: IDBRequest<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error))
  })
}
