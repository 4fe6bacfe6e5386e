// What belongs to drafts of all kinds and is too large for local storage. Nothing here rejects: where the browser keeps nothing, it
// lasts as long as the page.

const storeName = 'records'

let factory = globalThis.indexedDB as IDBFactory | undefined
let opening: Promise<IDBDatabase> | undefined

function open(): Promise<IDBDatabase> {
  opening ??= new Promise((resolve, reject) => {
    const request = factory!.open('morvalen-drafts', 1)
    request.addEventListener('upgradeneeded', () => request.result.createObjectStore(storeName))
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error))
  })
  return opening
}

function goOnWith(next: IDBFactory): void {
  factory = next
  opening = undefined
}

/** Settles when the work is on the disk: browsers otherwise leave that to the system, and a power cut takes it. Transactions run in the order of their calls. */
async function transact<Result>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => Result): Promise<Result | null> {
  if (!factory) return null
  const attempt = async () => {
    const transaction = (await open()).transaction(storeName, mode, { durability: 'strict' })
    const result = work(transaction.objectStore(storeName))
    // Without this a page that goes away now takes the transaction along.
    transaction.commit()
    await new Promise((resolve, reject) => {
      transaction.addEventListener('complete', resolve)
      transaction.addEventListener('abort', () => reject(transaction.error))
    })
    return result
  }
  try {
    return await attempt().catch(async (error) => (await import('./lost-database')).attemptAnew(error, goOnWith, attempt))
  } catch (error) {
    console.warn('The browser did not keep a part of a draft:', error)
    return null
  }
}

/** Lists sort behind all texts. */
const allOf = (owner: string) => IDBKeyRange.bound([owner], [owner, []])

export async function readRecords<Item>(owner: string): Promise<Item[]> {
  return ((await transact('readonly', (store) => store.getAll(allOf(owner))))?.result ?? []) as Item[]
}

const attachments = 'attachments:'
/** `key`: that of the draft. */
export const attachmentOwner = (key: string) => attachments + key

/** The keys of all drafts with attachments. */
export async function listAttachmentOwners(): Promise<string[]> {
  const range = () => IDBKeyRange.bound([attachments], [`${attachments}\uffff`])
  const keys = (await transact('readonly', (store) => store.getAllKeys(range())))?.result as [owner: string, id: string][] | undefined
  return [...new Set(keys?.map(([owner]) => owner.slice(attachments.length)))]
}

/** Answers whether the browser has kept it. Of two ids, all between them are removed, too. */
export async function changeRecords(
  owner: string,
  added: readonly { id: string }[],
  removedIds: readonly (string | [first: string, last: string])[] = [],
): Promise<boolean> {
  const isKept = await transact('readwrite', (store) => {
    for (const id of removedIds) {
      const [first, last] = typeof id === 'string' ? [id, id] : id
      store.delete(IDBKeyRange.bound([owner, first], [owner, last]))
    }
    for (const item of added) store.put(item, [owner, item.id])
    return true
  })
  return isKept === true
}

export async function deleteRecords(owner: string): Promise<void> {
  await transact('readwrite', (store) => store.delete(allOf(owner)))
}
