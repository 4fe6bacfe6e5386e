import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { offerUndo } from '../../kit/editor/offer-undo'
import { removeComment } from '../../kit/editor/remove-comment'
import { foldSideConversation } from '../../sessions/btw-panel-store'
import { focusChatInput } from '../../sessions/chat-scope'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { useChatContentPlace } from '../../sessions/drafts/content-place'
import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import {
  closeOpenComment,
  getOpenCommentText,
  isInLastPanel,
  moveOpenComment,
  type OpenComment,
  openCommentsKey,
  openNewComment,
  openSavedComment,
  useOpenCommentsStore,
} from '../../sessions/drafts/open-comments-store'
import { isSentUnchanged, saveOpenComment } from '../../sessions/drafts/save-open-comments'
import { useUIStore } from '../../shell/ui-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { focusForKeys } from '../../ui/finger-at-work'

type Commented = Pick<InlineCommentDraft, 'source' | 'fileLabel' | 'language' | 'provider'>
type CommentedPlace = Pick<InlineCommentDraft, 'startLine' | 'endLine' | 'side' | 'code' | 'around' | 'anchor'>
type WayBack = { goBack: () => void; isForCancelled?: boolean }

export type InlineCommentController = {
  /** The comments that wait in the composer, without those that are being changed. */
  drafts: readonly InlineCommentDraft[]
  open: readonly OpenComment[]
  /** Comments on the same file that were made in its other view: the diff and the file itself know of each other. */
  guests: readonly (InlineCommentDraft | OpenComment)[]
  /**
   * Begins a comment. `goBack` takes the focus once it is done; otherwise the composer does. `isForCancelled`: only when it is given up.
   */
  begin(place: CommentedPlace, options?: { text?: string } & Partial<WayBack>): void
  /** The comment is about other lines than those it was begun on. */
  extend(comment: OpenComment, place: CommentedPlace): void
  startEdit(draft: InlineCommentDraft): void
  saveComment(comment: OpenComment, text: string): void
  cancel(comment: OpenComment): void
  /** `identity`: of the composer in which it waits. */
  deleteDraft(draft: InlineCommentDraft, identity: DraftIdentity): void
  /** The commented lines stand elsewhere now. */
  follow(comment: InlineCommentDraft | OpenComment, lines: { start: number; end: number }): void
}

/** The chat that is on screen. Comments stay with the one that they were begun in. */
export function useCommentTarget(): ContextDraftTarget {
  return useChatContentPlace().contextTarget
}

const nothing: readonly never[] = []

/** By comment: who gets the focus after it. */
const waysBack = new Map<string, WayBack>()

/** The comments of the present chat on one file in one kind of view. */
export function useInlineCommentController(
  target: ContextDraftTarget,
  { source, fileLabel, language, provider }: Commented,
): InlineCommentController {
  const key = openCommentsKey(target)
  const other = source === 'diff' ? 'file' : source === 'file' ? 'diff' : null
  const isHere = (comment: InlineCommentDraft | OpenComment) => comment.fileLabel === fileLabel && [source, other].includes(comment.source)
  const saved = useContextDraftsStore(useShallow((state) => (state.drafts[key] ?? nothing).filter(isHere)))
  const written = useOpenCommentsStore(useShallow((state) => (state.comments[key] ?? nothing).filter(isHere)))
  const actions = useMemo(
    () => commentActions(target, { source, fileLabel, language, provider }),
    [target, source, fileLabel, language, provider],
  )
  return useMemo(() => {
    const isBeingChanged = ({ id }: InlineCommentDraft) => written.some((comment) => comment.id === id)
    const drafts = saved.filter((draft) => draft.text.trim() && !isBeingChanged(draft))
    const open = written.filter((comment) => !isSentUnchanged(comment, saved))
    const isOwn = (comment: InlineCommentDraft | OpenComment) => comment.source === source
    return {
      drafts: drafts.filter(isOwn),
      open: open.filter(isOwn),
      guests: [...drafts, ...open].filter((comment) => !isOwn(comment) && comment.side !== 'original'),
      ...actions,
    }
  }, [saved, written, source, actions])
}

export function commentActions(target: ContextDraftTarget, commented: Commented) {
  const { updateDraft } = useContextDraftsStore.getState()
  const goBack = (id: string) => {
    waysBack.get(id)?.goBack()
    waysBack.delete(id)
  }
  const begin: InlineCommentController['begin'] = (place, { text, goBack: way, isForCancelled } = {}) => {
    const id = openNewComment(target, { ...commented, ...place }, text)
    if (way) waysBack.set(id, { goBack: way, isForCancelled })
  }
  return {
    begin,
    extend({ id }: OpenComment, place: CommentedPlace) {
      // A field without a word would close with the click that is still on its way.
      if (!getOpenCommentText(id).trim()) return begin(place, waysBack.get(id))
      moveOpenComment(target, id, place)
      // The field loses the focus when it moves to another line.
      requestAnimationFrame(() => focusField(id))
    },
    startEdit(draft: InlineCommentDraft) {
      openSavedComment(target, draft)
      const goBackToCard = () => requestAnimationFrame(() => focusIn(`[data-comment-card="${CSS.escape(draft.id)}"]`, 'button'))
      waysBack.set(draft.id, { goBack: goBackToCard })
    },
    saveComment(comment: OpenComment, written: string) {
      const text = written.trim()
      if (!text) return
      const { id, savedText } = comment
      saveOpenComment(target, comment, text)
      // It waits for the session itself, and its chip is in that composer.
      if (savedText === undefined) foldSideConversation(target.sessionKey)
      if (waysBack.get(id)?.isForCancelled) waysBack.delete(id)
      if (waysBack.has(id)) goBack(id)
      // A phone's keyboard would cover what is being read.
      else if (savedText === undefined && !useUIStore.getState().isMobile)
        requestAnimationFrame(() => focusForKeys({ focus: focusNextStep }))
    },
    cancel(comment: OpenComment) {
      const text = getOpenCommentText(comment.id).trim()
      // Whoever has pressed something else goes on there.
      if (!document.activeElement?.closest('[data-comment-input]')) waysBack.delete(comment.id)
      const reopen = closeOpenComment(target, comment.id)
      goBack(comment.id)
      if (text && text !== comment.savedText) offerUndo('inlineComment.toast.discarded', reopen)
    },
    deleteDraft: (draft: InlineCommentDraft, identity: DraftIdentity) => removeComment({ identity, contextTarget: target }, draft),
    follow({ id, startLine, endLine }: InlineCommentDraft | OpenComment, { start, end }: { start: number; end: number }) {
      if (start === startLine && end === endLine) return
      const lines = { startLine: start, endLine: end }
      updateDraft(target, id, lines)
      moveOpenComment(target, id, lines)
    },
  }
}

function focusNextStep(): void {
  focusChatInput()
  if (document.activeElement !== document.body) return
  // Where the panel covers the chat, a button leads there. Those of other panels are out of sight, and take no focus.
  for (const button of document.querySelectorAll<HTMLElement>('[data-write-message]')) button.focus()
}

export function focusField(id: string): void {
  focusIn(`[data-comment-id="${CSS.escape(id)}"]`, '[role="textbox"]')
}

/** Panels out of sight may show the same comment, but take no focus. Of two in sight the one keeps it in which the user is at work. */
function focusIn(comment: string, control: string): void {
  const shown = [...document.querySelectorAll(comment)].toSorted((one, other) => +isInLastPanel(one) - +isInLastPanel(other))
  for (const place of shown) place.querySelector<HTMLElement>(control)?.focus({ preventScroll: true })
}
