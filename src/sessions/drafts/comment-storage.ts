import type { StorageValue } from 'zustand/middleware'
import { readJson, removeText, writeText } from '../../runtime/browser-storage'
import { createWindowStorage, type Join, joinEntries, type WindowStorage } from '../../shell/window-storage'

// All windows share the comments of a chat. But two new sessions that are begun side by side are two: each keeps its own comments, and
// where its text is kept for the tab alone, they are, too.

type Comment = { id: string }
/** By chat; see `contextDraftsKey`. */
type Lists = Readonly<Record<string, readonly Comment[]>>

type CommentStore = { setState(change: object): void; persist: { rehydrate(): unknown } }

const stores = new Map<string, CommentStore>()
/** The new sessions that this window has shown. They tell whether their text is the one that all windows keep. */
const newSessions = new Map<string, (isBeginning: boolean) => boolean>()
/** The one that shows for the first time just now. */
let beginning: string | null = null

const tabKey = (name: string, key: string) => `${name}.tab.${key}`
const readOwn = (name: string, key: string) => (readJson(tabKey(name, key), 'sessionStorage') ?? []) as Comment[]

/** From now on only those comments of other windows show there that are made for the same text. */
export function separateComments(key: string, isTextShared: (isBeginning: boolean) => boolean): void {
  if (newSessions.has(key)) return
  newSessions.set(key, isTextShared)
  beginning = key
  for (const [name, { persist }] of stores) if (!isTextShared(true) || readOwn(name, key).length > 0) void persist.rehydrate()
  beginning = null
}

/** For when a text turns out to be another than the one that is shared. */
export function storeCommentsAnew(): void {
  for (const { setState } of stores.values()) setState({})
}

/** What was sent, finished or given up in one window must not wait in another. */
export function followOtherWindows(name: string, store: CommentStore): void {
  stores.set(name, store)
  globalThis.window?.addEventListener?.('storage', ({ key }) => key === name && void store.persist.rehydrate())
}

const byId = (list: readonly Comment[] = []) => Object.fromEntries(list.map((comment) => [comment.id, comment]))

/** Two windows may comment on the same chat at the same moment. */
const joinLists: Join = (...versions) => {
  const [stored, known, own] = versions.map((lists = {}) => lists) as [Lists, Lists, Lists]
  const lists = Object.keys({ ...stored, ...own }).map((key): [string, Comment[]] => {
    return [key, Object.values(joinEntries(byId(stored[key]), byId(known[key]), byId(own[key])) as Record<string, Comment>)]
  })
  return Object.fromEntries(lists.filter(([, list]) => list.length > 0))
}

/** `field`: that of the lists. */
export function createCommentStorage<State extends object>(
  name: string,
  field: keyof State,
  joins: { [Field in keyof State]?: Join },
): WindowStorage<State> {
  const storage = createWindowStorage<State>({ ...joins, [field]: joinLists })
  const listsOf = (state: Partial<State>) => state[field] as Lists
  /** What this window shows. */
  let held: Lists = {}
  /** Of each new session, the ids that were stored for all windows when this one last looked. */
  const seen = new Map<string, ReadonlySet<string>>()
  return {
    ...storage,
    getItem() {
      const record = storage.getItem(name) as StorageValue<State> | null
      const lists = { ...(record && listsOf(record.state)) }
      for (const [key, isTextShared] of newSessions) {
        const { [key]: stored = [] } = lists
        const [own, known, before] = [readOwn(name, key), byId(held[key]), seen.get(key)]
        const isShown = ({ id }: Comment) =>
          key === beginning ? isTextShared(true) : id in known || (!before?.has(id) && isTextShared(false))
        lists[key] = [...stored.filter(isShown), ...own]
        seen.set(key, new Set(stored.map(({ id }) => id)))
      }
      return record && { ...record, state: { ...record.state, [field]: lists } }
    },
    setItem(_name, value) {
      held = listsOf(value.state)
      const shared = { ...held }
      for (const [key, isTextShared] of newSessions) {
        const list = held[key] ?? []
        const isOwn = list.length > 0 && !isTextShared(true)
        if (isOwn && writeText(tabKey(name, key), JSON.stringify(list), 'sessionStorage')) delete shared[key]
        else removeText(tabKey(name, key), 'sessionStorage')
      }
      storage.setItem(name, { ...value, state: { ...value.state, [field]: shared } })
    },
    markSaved(state) {
      held = listsOf(state)
      const shared = Object.entries(held).map(([key, list]) => [key, list.filter(({ id }) => seen.get(key)?.has(id) ?? true)])
      storage.markSaved({ ...state, [field]: Object.fromEntries(shared) })
    },
  }
}
