/*
 * Holds the comments that wait for a chat's next prompt, in lists keyed by server, folder and
 * session. Every change made through the store's methods ends in one function that replaces the
 * whole list of a key and keeps the time of that change beside it. The persist middleware then
 * saves both records, and loading runs what was saved through the migration before it joins the
 * methods. Sending takes a list out, a failed prompt puts it back, and a deleted session has its
 * list removed.
 */
import { lastingKey } from '../../runtime/lasting-texts'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { createMessageId } from '../../lib/message-id'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { joinEntries } from '../../shell/window-storage'
import {
  commentDraftsVersion,
  type InlineCommentDraft,
  migrateInlineCommentDrafts,
  persistInlineCommentDrafts,
  type StoredCommentDrafts,
} from '../../sync/comment-draft-storage'
import { registerSessionForgetting } from '../../sync/forget-session'
import { createCommentStorage, followOtherWindows } from './comment-storage'

/** The chat whose next prompt takes the comments along; "draft" stands for a session that is yet to be made. */
export type ContextDraftTarget = {
  /** The server that it is on; missing: the window's. */
  runtimeKey?: string
  directory: string
  sessionKey: string
}

export type ContextDraftsState = StoredCommentDrafts & {
  /** The draft gets an id of its own. */
  addDraft(target: ContextDraftTarget, draft: Omit<InlineCommentDraft, 'id'>): void
  /**
   * An id that the chat does not hold changes nothing, and the same goes for removal.
   */
  updateDraft(target: ContextDraftTarget, id: string, change: Partial<Omit<InlineCommentDraft, 'id'>>): void
  removeDraft(target: ContextDraftTarget, id: string): void
  getDrafts(target: ContextDraftTarget): readonly InlineCommentDraft[]
  clearDrafts(target: ContextDraftTarget): void
  /** Answers the drafts and removes them. */
  consumeDrafts(target: ContextDraftTarget): readonly InlineCommentDraft[]
  /** Puts drafts back in front of those that were added since. */
  restoreDrafts(target: ContextDraftTarget, drafts: readonly InlineCommentDraft[]): void
  /**
   * Takes the server explicitly, because a forgotten session need not be on the one that the
   * window uses now.
   */
  clearSessionDrafts(runtimeKey: string, directory: string, sessionId: string): void
}

export function contextDraftsKey(runtimeKey: string, directory: string, sessionKey: string): string {
  // An encoded array keeps the three parts apart whatever characters they contain. The normalized
  // folder lets "/project/" and "/project" share one list.
  return JSON.stringify([runtimeKey, normalizePath(directory), sessionKey])
}

/**
 * Accepts only what contextDraftsKey made, as other text may fail to parse. The folder comes back
 * normalized, not as the caller once wrote it.
 */
export function parseContextDraftsKey(key: string): { runtimeKey: string; directory: string } {
  const [runtimeKey, directory] = JSON.parse(key) as [string, string]
  return { runtimeKey, directory }
}

/**
 * One shared array, so that reading a chat without comments gives the same reference each time. A
 * new array per call would look like a change to whoever subscribes.
 */
const noDrafts: readonly InlineCommentDraft[] = []

/** What was stored last: it stays when there is more than can be stored. */
let stored: StoredCommentDrafts = { drafts: {}, touchedAt: {} }

const storageName = lastingKey('context-drafts-store')
const storage = createCommentStorage<StoredCommentDrafts>(storageName, 'drafts', { touchedAt: joinEntries })

export const useContextDraftsStore = create<ContextDraftsState>()(
  persist<ContextDraftsState, [], [], StoredCommentDrafts>(
    (set, get) => {
      // The default is looked up at each call, so a target without a server follows the window
      // when that changes.
      const keyOf = ({ runtimeKey = getRuntimeKey(), directory, sessionKey }: ContextDraftTarget) =>
        contextDraftsKey(runtimeKey, directory, sessionKey)
      // An empty list removes the key from both records, so no chat stays behind with a time but
      // no comments.
      const write = (key: string, list: readonly InlineCommentDraft[]) => {
        const { [key]: held = noDrafts, ...drafts } = get().drafts
        const { [key]: _time, ...touchedAt } = get().touchedAt
        // Both records go into one set, so subscribers never see one without the other. Emptying a
        // chat that holds nothing sets nothing, and so causes no save.
        if (list.length > 0) set({ drafts: { ...drafts, [key]: list }, touchedAt: { ...touchedAt, [key]: Date.now() } })
        else if (held.length > 0) set({ drafts, touchedAt })
      }
      return {
        drafts: {},
        touchedAt: {},
        addDraft(target, draft) {
          // The new id comes after the spread and therefore wins over one that the draft may carry
          // at run time.
          write(keyOf(target), [...get().getDrafts(target), { ...draft, id: createMessageId('draft') }])
        },
        updateDraft(target, id, change) {
          const held = get().getDrafts(target)
          // Without this check an unknown id would still renew the chat's time and save an
          // unchanged list.
          if (held.some((draft) => draft.id === id))
            write(
              keyOf(target),
              held.map((draft) => (draft.id === id ? { ...draft, ...change } : draft)),
            )
        },
        removeDraft(target, id) {
          const held = get().getDrafts(target)
          if (held.some((draft) => draft.id === id))
            write(
              keyOf(target),
              held.filter((draft) => draft.id !== id),
            )
        },
        getDrafts: (target) => get().drafts[keyOf(target)] ?? noDrafts,
        clearDrafts: (target) => write(keyOf(target), noDrafts),
        consumeDrafts(target) {
          // Must be read before the write below drops the list. The array stays intact for the
          // caller, since lists are replaced and not changed in place.
          const drafts = get().getDrafts(target)
          write(keyOf(target), noDrafts)
          return drafts
        },
        restoreDrafts(target, drafts) {
          // With "one" and "two" restored while "three" is held, the list becomes one, two, three.
          // A second restore filters the held "one" and "two" out and ends with the same three.
          // Where an id is in both, the restored draft wins.
          const restored = new Set(drafts.map(({ id }) => id))
          write(keyOf(target), [
            ...drafts,
            ...get()
              .getDrafts(target)
              .filter(({ id }) => !restored.has(id)),
          ])
        },
        clearSessionDrafts: (runtimeKey, directory, sessionId) => write(contextDraftsKey(runtimeKey, directory, sessionId), noDrafts),
      }
    },
    {
      name: storageName,
      version: commentDraftsVersion,
      storage,
      // Persist calls this whenever the state is set, so the fallback is renewed as part of
      // saving. The state in memory keeps the newer comments even when the former record is saved
      // again.
      partialize: ({ drafts, touchedAt }) => (stored = persistInlineCommentDrafts({ drafts, touchedAt }) ?? stored),
      migrate: migrateInlineCommentDrafts,
      // Persist migrates only when the version differs, so a record of the current version gets
      // its check here. The initial state comes first because it brings the methods, which are not
      // saved.
      merge: (record, initial) => ({ ...initial, ...migrateInlineCommentDrafts(record, commentDraftsVersion) }),
      // The state is missing when loading failed, and then nothing is marked as saved.
      onRehydrateStorage: () => (state) => state && storage.markSaved({ drafts: state.drafts, touchedAt: state.touchedAt }),
    },
  ),
)

followOtherWindows(storageName, useContextDraftsStore)

registerSessionForgetting('comment-drafts', ({ runtimeKey, directory, sessionId }) => {
  useContextDraftsStore.getState().clearSessionDrafts(runtimeKey, directory, sessionId)
})
