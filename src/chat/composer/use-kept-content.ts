import { useEffect, useLayoutEffect, useRef } from 'react'
import { useConfigStore } from '../../config/config-store'
import { returnToLeftPlace } from '../../git/worktrees/draft-worktree'
import { writeText } from '../../runtime/browser-storage'
import { askServerId } from '../../runtime/server-identity'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { separateComments, storeCommentsAnew } from '../../sessions/drafts/comment-storage'
import { isNowhere, isUsedComposer, noteUsedComposer } from '../../sessions/drafts/content-place'
import { openCommentsKey } from '../../sessions/drafts/open-comments-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useRefusedMessage } from '../../shell/refused-message'
import { lateModule } from '../../ui/late-module'
import { recoverMessages } from '../outbox/post-message'
import { isSessionStarting, leaveStartingDraft, redirectOutbox, useOutbox } from '../outbox/outbox'
import type { Composer, ComposerTarget } from './composer-types'
import { moveContent } from './content/composer-content'
import { beginDraft } from './content/begin-draft'
import { isSharedText, saveComposerTexts, subscribePartings } from './content/composer-texts'
import { isSpokenInto, useSpokenTexts } from './content/spoken-texts'
import { loadStoredAttachments } from './content/stored-attachments'
import { getSendMode } from './submit/send-mode'

subscribePartings(storeCommentsAnew)

const lateFormerFolders = lateModule(() => import('./content/former-folders'))
const lateFailedSends = lateModule(() => import('../sending/failed-sends'))

/** In milliseconds. Until then a closed window still counts as one that sees to its messages itself. */
const timeToClose = 1_000
/** In milliseconds. A page that loads anew is back by then, and goes on itself, where the user sees it. */
const timeToReturn = 5_000

/** Other windows hear by it that one went away with messages that had not arrived. */
const leftKey = 'morvalen.messagesLeft'

/** Whether the same message is being written, and only its address has changed. */
function isSameWriting(from: ComposerTarget, to: ComposerTarget, materializedSessionId: string | null): boolean {
  if (from.runtimeKey !== to.runtimeKey) return false
  if (isNowhere(from.identity)) return true
  if (from.identity.sessionId) return from.identity.sessionId === to.identity.sessionId
  if (to.sessionId) return to.sessionId === materializedSessionId && !getSendMode(from)
  if (from.draftId === to.draftId) return true
  // A message that is still being spoken stays where its words will come.
  if (isSpokenInto(useSpokenTexts.getState(), from)) return false
  if (isInNextDraft(from, to)) return true
  // Whoever began to write without a project, and now adds or picks one, has found the place for it. What is half written there stays apart.
  return from.identity.directory === chatsProjectId && to.draftId !== null && !isSessionStarting(from) && !isDraftWritten(to.identity)
}

/** The message that is being written goes on in the draft after the one that was sent. */
function isInNextDraft(from: ComposerTarget, to: ComposerTarget): boolean {
  const { draftId, formerDraftId } = useSessionUiStore.getState().newSessionDraft
  return from.draftId !== null && from.draftId === formerDraftId && to.draftId === draftId
}

/** That of the window's own chat. */
let mainComposer: ComposerTarget | null = null

/** What is written for several models is for no session, not even for one that begins there. */
function leaveDraft(target: ComposerTarget): void {
  if (!isSpokenInto(useSpokenTexts.getState(), target) && !getSendMode(target)) leaveStartingDraft(target)
}

// At once: what is handed to another new session of the same folder, such as an issue, comes before that has been drawn.
useSessionUiStore.subscribe(({ newSessionDraft: next }, { newSessionDraft: left }) => {
  if (mainComposer && next.draftId !== left.draftId && next.formerDraftId !== left.draftId) leaveDraft(mainComposer)
})

function readField({ current: field }: Composer['editor']) {
  return field && { text: field.getValue(), ...field.getSelection() }
}

/**
 * While its text moves the field is empty for a moment, which puts the caret to the end. What stands before the caret may be longer by
 * now: files have other names in another project.
 */
function returnCaret({ current: field }: Composer['editor'], written: ReturnType<typeof readField>): void {
  const text = field?.getValue()
  if (!written || !text?.endsWith(written.text.slice(written.start))) return
  const before = text.length - written.text.length
  field?.setSelection(before + written.start, before + written.end)
}

/** Takes the message along to a new address, and brings back what an earlier page left. */
export function useKeptContent({ target, editor }: Composer, isPinned: boolean): void {
  const previous = useRef(target)
  const written = useRef<ReturnType<typeof readField>>(null)
  useLayoutEffect(() => {
    const from = previous.current
    previous.current = target
    if (!isPinned) mainComposer = target
    if (!isPinned || isUsedComposer(from)) noteUsedComposer(target)
    const { identity, contextTarget } = target
    if (!identity.sessionId && !isNowhere(identity)) {
      beginDraft(identity)
      separateComments(openCommentsKey(contextTarget), (isBeginning) => isSharedText(identity, isBeginning))
    }
    if (from !== target && isSameWriting(from, target, useSessionUiStore.getState().materializedDraftSessionId)) {
      moveContent(from, target)
      returnCaret(editor, written.current)
      if (!isInNextDraft(from, target)) redirectOutbox(from, target)
      const { message } = useRefusedMessage.getState()
      if (message?.target === from) message.moveTo(target)
    } else if (from !== target && target.draftId === null) leaveDraft(from)
    // Whoever gives a draft another folder means that one.
    const isChosen = from !== target && (from.draftId === target.draftId || isInNextDraft(from, target))
    if (!isPinned) returnToLeftPlace(isChosen || isSpokenInto(useSpokenTexts.getState(), target))
    void loadStoredAttachments(target.identity)
    // A pinned chat may still name the folder that its session has left.
    if (!isPinned && identity.sessionId)
      void lateFormerFolders.load().then((module) => module?.gatherFromFormerFolders(target, () => previous.current === target))
    return () => {
      written.current = readField(editor)
      saveComposerTexts()
    }
  }, [target, editor, isPinned])

  // A chat that is closed beside the main one takes nothing more.
  useEffect(
    () =>
      isPinned
        ? () => {
            if (mainComposer && isUsedComposer(previous.current)) noteUsedComposer(mainComposer)
          }
        : undefined,
    [isPinned],
  )

  const { runtimeKey, sessionId, directory } = target.identity
  const isAnythingShown = !isNowhere(target.identity)
  const isConnected = useConfigStore((state) => state.isConnected)
  useEffect(() => {
    if (isPinned || !isAnythingShown) return undefined
    void recoverMessages()
    // Whoever closes a window comes to another one, and a message of the closed one may not have arrived.
    const timers = new Map<number, ReturnType<typeof setTimeout>>()
    const recoverAfter = (time: number) => {
      clearTimeout(timers.get(time))
      timers.set(time, setTimeout(recoverMessages, time))
    }
    // A window beside it goes on, without being looked at.
    const tellOthers = () => useOutbox.getState().messages.length > 0 && writeText(leftKey, String(Date.now()))
    const stopped = new AbortController()
    const { signal } = stopped
    window.addEventListener('focus', () => recoverAfter(timeToClose), { signal })
    window.addEventListener('pagehide', tellOthers, { signal })
    window.addEventListener('storage', ({ key }) => key === leftKey && recoverAfter(timeToReturn), { signal })
    return () => {
      for (const timer of timers.values()) clearTimeout(timer)
      stopped.abort()
    }
  }, [isConnected, isPinned, isAnythingShown, runtimeKey])
  useEffect(() => {
    // For messages that wait once it is away.
    if (isConnected) void askServerId()
  }, [isConnected, runtimeKey])
  useEffect(() => {
    if (isConnected && sessionId)
      void lateFailedSends.load().then((module) => module?.reportLateArrivals({ runtimeKey, sessionId, directory }))
  }, [isConnected, runtimeKey, sessionId, directory])
}
