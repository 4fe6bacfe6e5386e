import { lastingKey } from '../../runtime/lasting-texts'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { createMessageId } from '../../lib/message-id'
import { getRuntimeKey } from '../../runtime/endpoint'
import { joinEntries } from '../../shell/window-storage'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { registerSessionForgetting } from '../../sync/forget-session'
import { keepKeysAhead } from '../../ui/keys-ahead'
import { createCommentStorage, followOtherWindows } from './comment-storage'
import { followFolder } from './commented-files'
import { contextDraftsKey, type ContextDraftTarget } from './context-drafts-store'

/** A comment that is being written. It stays until it is saved or given up, whatever happens to the view that it was begun in. */
export type OpenComment = Omit<InlineCommentDraft, 'text'> & {
  /** The comment waits in the composer already, with this text and the same id, and is being changed. */
  savedText?: string
}

type OpenComments = {
  /** By chat; see `contextDraftsKey`. */
  comments: Readonly<Record<string, readonly OpenComment[]>>
  /** By comment. They change with every key, the comments don't. */
  texts: Readonly<Record<string, string>>
}

const storageName = lastingKey('morvalen.open-comments')
const storage = createCommentStorage<OpenComments>(storageName, 'comments', { texts: joinEntries })

export const useOpenCommentsStore = create<OpenComments>()(
  persist((): OpenComments => ({ comments: {}, texts: {} }), {
    name: storageName,
    storage,
    onRehydrateStorage: () => (state) => state && storage.markSaved(state),
  }),
)

followOtherWindows(storageName, useOpenCommentsStore)

export const openCommentsKey = ({ runtimeKey = getRuntimeKey(), directory, sessionKey }: ContextDraftTarget) =>
  contextDraftsKey(runtimeKey, directory, sessionKey)

const { getState, setState } = useOpenCommentsStore

function changeList(key: string, change: (list: readonly OpenComment[]) => readonly OpenComment[]): void {
  const { [key]: held = [], ...others } = getState().comments
  const list = change(held)
  setState({ comments: list.length > 0 ? { ...others, [key]: list } : others })
}

/** In milliseconds. On a slow phone the field takes more than one second to come. */
const longestWait = 5_000
let wanted: { id: string; since: number; panel?: Element | null } | null = null

const panelOf = (element: unknown) => (element instanceof Element ? element.closest('[data-context-zone]') : null)
/** In which the user has pressed or typed last. Two panels side by side may show the same comment. */
let lastPanel: Element | null = null
export const isInLastPanel = (element: Element) => panelOf(element) === lastPanel
globalThis.document?.addEventListener('keydown', ({ target }) => (lastPanel = panelOf(target)), { capture: true })
globalThis.document?.addEventListener(
  'pointerdown',
  ({ target }) => {
    lastPanel = panelOf(target)
    // Whoever does something else by then keeps the focus.
    wanted = null
  },
  { capture: true },
)

/** The field of this comment takes the focus as soon as it is drawn. */
export const wantComment = (id: string) => void (wanted = { id, since: Date.now() })

function openField(id: string): void {
  wanted = { id, since: Date.now(), panel: lastPanel }
  keepKeysAhead()
}

/** In another panel than the one in which it was opened only once that is out of sight. Some fields float over all panels. */
export function isCommentWanted(id: string, field: Element): boolean {
  if (wanted?.id !== id || Date.now() - wanted.since >= longestWait) return false
  const panel = panelOf(field)
  return !panel || panel === wanted.panel || !wanted.panel?.checkVisibility({ visibilityProperty: true })
}

export const noteCommentFocused = (id: string) => void (wanted?.id === id && (wanted = null))

/** Of the comments that were begun before, those without a word are given up. */
export function openNewComment(target: ContextDraftTarget, comment: Omit<OpenComment, 'id' | 'savedText'>, text = ''): string {
  const id = createMessageId('comment')
  openField(id)
  setState(({ texts }) => ({ texts: { ...texts, [id]: text } }))
  changeList(openCommentsKey(target), (list) => [
    ...list.filter((other) => other.savedText !== undefined || getOpenCommentText(other.id).trim()),
    { ...comment, id },
  ])
  return id
}

export function openSavedComment(target: ContextDraftTarget, { text, ...comment }: InlineCommentDraft): void {
  openField(comment.id)
  setState(({ texts }) => ({ texts: { ...texts, [comment.id]: text } }))
  changeList(openCommentsKey(target), (list) => [...list.filter(({ id }) => id !== comment.id), { ...comment, savedText: text }])
}

export const isCommentOpen = (id: string) => Object.values(getState().comments).some((list) => list.some((comment) => comment.id === id))
export const getOpenCommentText = (id: string) => getState().texts[id] ?? ''

export function writeOpenComment(id: string, text: string): void {
  setState(({ texts }) => ({ texts: { ...texts, [id]: text } }))
}

export function moveOpenComment(target: ContextDraftTarget, id: string, place: Partial<Omit<OpenComment, 'id' | 'savedText'>>): void {
  changeList(openCommentsKey(target), (list) => list.map((comment) => (comment.id === id ? { ...comment, ...place } : comment)))
}

/** Answers how to get it back. */
export function closeOpenComment(target: ContextDraftTarget, id: string): () => void {
  const key = openCommentsKey(target)
  const closed = getState().comments[key]?.find((comment) => comment.id === id)
  const { [id]: text = '', ...texts } = getState().texts
  changeList(key, (list) => list.filter((comment) => comment.id !== id))
  setState({ texts })
  return () => {
    if (!closed) return
    openField(id)
    writeOpenComment(id, text)
    changeList(key, (list) => [...list, closed])
  }
}

/** The chat has got another address. */
export function moveOpenComments(from: ContextDraftTarget, to: ContextDraftTarget): void {
  const [former, next] = [openCommentsKey(from), openCommentsKey(to)]
  const moved = getState().comments[former]
  if (!moved || former === next) return
  changeList(former, () => [])
  changeList(next, (list) => [...followFolder(moved, from.directory, to.directory), ...list])
}

registerSessionForgetting('open-comments', ({ runtimeKey, directory, sessionId }) => {
  const key = contextDraftsKey(runtimeKey, directory, sessionId)
  const ids = getState().comments[key]?.map(({ id }) => id)
  if (!ids) return
  changeList(key, () => [])
  setState(({ texts }) => ({ texts: Object.fromEntries(Object.entries(texts).filter(([id]) => !ids.includes(id))) }))
})
