import type { StorageValue } from 'zustand/middleware'
import { readJson, removeText, writeText } from '../../runtime/browser-storage'
import { createWindowStorage, type Join, joinEntries, type WindowStorage } from '../../shell/window-storage'

// All windows share the comments of a session, and those of a new one as long as they write the same text there. When one of them begins
// a text of its own, what was commented in it goes out of the shared record into the storage of its tab, and the rest stays with the others.

type Comment = { id: string }
/** By chat; see `contextDraftsKey`. */
type Lists = Readonly<Record<string, readonly Comment[]>>

type CommentStore = { setState(change: object): void; persist: { rehydrate(): unknown } }

const stores = new Map<string, CommentStore>()
/** The new sessions that this window has shown. They tell whether their text is the one that all windows keep. */
const newSessions = new Map<string, (isBeginning: boolean) => boolean>()
/** The one that shows for the first time just now. */
let beginning: string | null = null

/** From now on only those comments of other windows show there that are made for the same text. */
export function separateComments(key: string, isTextShared: (isBeginning: boolean) => boolean): void {
  if (newSessions.has(key)) return
  newSessions.set(key, isTextShared)
  beginning = key
  for (const { persist } of stores.values()) void persist.rehydrate()
  beginning = null
}

/** For when a text turns out to be another than the one that is shared. */
export function storeCommentsAnew(): void {
  for (const { setState, persist } of stores.values()) {
    setState({})
    void persist.rehydrate()
  }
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
  const tabKey = (key: string) => `${name}.tab.${key}`
  const readOwn = (key: string) => (readJson(tabKey(key), 'sessionStorage') ?? []) as Comment[]

  /** What this window shows. */
  let held: Lists = {}
  const isHeld = (key: string, { id }: Comment) => held[key]?.some((comment) => comment.id === id) ?? false

  /** The ids of what was commented in this window, over reloads too. */
  const madeHere = new Set(readJson(`${name}.made`, 'sessionStorage') as string[] | undefined)
  const isMadeHere = ({ id }: Comment) => madeHere.has(id)
  const noteMade = (comments: readonly Comment[]) => {
    if (comments.length === 0) return
    for (const { id } of comments) madeHere.add(id)
    writeText(`${name}.made`, JSON.stringify([...madeHere]), 'sessionStorage')
  }

  return {
    ...storage,
    getItem() {
      const record = storage.getItem(name) as StorageValue<State> | null
      if (!record) return null
      const lists = { ...listsOf(record.state) }
      for (const [key, isTextShared] of newSessions) {
        const isShown = (comment: Comment) =>
          isTextShared(key === beginning) || (isHeld(key, comment) && (isMadeHere(comment) || isTextShared(true)))
        lists[key] = [...(lists[key] ?? []).filter(isShown), ...readOwn(key)]
      }
      return { ...record, state: { ...record.state, [field]: lists } }
    },
    setItem(_name, value) {
      const lists = listsOf(value.state)
      const shared = { ...lists }
      noteMade(Object.entries(lists).flatMap(([key, list]) => list.filter((comment) => !isHeld(key, comment))))
      for (const [key, isTextShared] of newSessions) {
        const list = lists[key] ?? []
        const own = isTextShared(true) ? [] : list.filter(isMadeHere)
        if (own.length > 0 && writeText(tabKey(key), JSON.stringify(own), 'sessionStorage'))
          shared[key] = list.filter((comment) => !isMadeHere(comment))
        else removeText(tabKey(key), 'sessionStorage')
      }
      held = lists
      storage.setItem(name, { ...value, state: { ...value.state, [field]: shared } })
    },
    markSaved(state) {
      held = listsOf(state)
      // What is kept in the tab alone is not in the record.
      const shared = Object.entries(held).map(([key, list]) => {
        const own = byId(readOwn(key))
        return [key, list.filter(({ id }) => !(id in own))]
      })
      storage.markSaved({ ...state, [field]: Object.fromEntries(shared) })
    },
  }
}
