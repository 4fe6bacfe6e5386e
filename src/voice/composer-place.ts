import type { Composer, ComposerTarget } from '../chat/composer/composer-types'
import { type ComposerContent, giveBackContent, noContent, readContent, takeContent } from '../chat/composer/content/composer-content'
import { changeComposerText, getComposerText, restoreComposerText, subscribeComposerTexts } from '../chat/composer/content/composer-texts'
import { moveMark, type TextMark } from '../chat/composer/content/text-mark'
import type { HeldSend } from '../chat/composer/submit/awaited-text'
import { isOpenCodeCommand, parseComposerCommand } from '../chat/composer/submit/composer-commands'
import { fitInsertion } from '../chat/editor/paste-text'
import { postMessage } from '../chat/outbox/deliver'
import { getRuntimeKey } from '../runtime/endpoint'
import { setCurrentSession } from '../sessions/current-session'
import { chatsProjectId } from '../sessions/directories/chat-directories'
import { draftKey } from '../sessions/drafts/composer-drafts'
import { useComposerInputStore } from '../sessions/drafts/composer-input-store'
import { useContextDraftsStore } from '../sessions/drafts/context-drafts-store'
import { openNewSessionDraft } from '../sessions/drafts/session-draft'
import { useGlobalSessions } from '../sessions/lists/global-sessions'
import { listOpenRequests } from '../sessions/sending/open-requests'
import { type NewSessionDraft, useSessionUiStore } from '../sessions/session-ui-store'
import { useUIStore } from '../shell/ui-store'
import { isForgottenSession } from '../sync/forget-session'
import { findCard, isCovered, shownComposers } from './shown-composers'

export type DictationPlace = ReturnType<typeof placeOf>

/** Where an earlier page has recorded something. What was typed for it comes back first, if that page had taken it out of the draft. */
export function placeOfLeft(composer: Composer, { at = Infinity, typed }: { at?: number; typed?: string }): DictationPlace {
  if (!typed) return placeOf(composer, at)
  const { identity } = composer.target
  // A page that was going away may have put it back, and not have got to noting that.
  const isBack = `\n\n${getComposerText(identity).text}`.endsWith(`\n\n${typed}`)
  if (!isBack) restoreComposerText(identity, typed)
  return placeOf(composer, getComposerText(identity).text.length - Math.max(0, typed.length - at))
}

/**
 * What is dictated goes to the chat in which it was begun, whatever the window shows by then. `at`: where in the draft it belongs;
 * without it, to the caret.
 */
export function placeOf(composer: Composer, at?: number) {
  /** As it last showed: a draft can move to another project, and become a session. */
  let home = composer
  /** Taken out of its draft, in whose place another session is begun. */
  let apart: ComposerContent | null = null
  const isArchived = () => useGlobalSessions.getState().entityById.get(home.target.sessionId ?? '')?.time.archived !== undefined
  const readRequests = () => (home.target.sessionId ? listOpenRequests(home.target.sessionId) : [])
  const readChosen = () => ({
    choice: home.readChoice(), draft: useSessionUiStore.getState().newSessionDraft, isArchived: isArchived(), requests: readRequests(),
  })
  let chosen = readChosen()

  function isAt(shown: ComposerTarget): boolean {
    if (apart) return false
    const { identity, draftId } = home.target
    if (draftKey(shown.identity) === draftKey(identity)) return true
    if (draftId === null) return false
    const { newSessionDraft, materializedDraftSessionId: made } = useSessionUiStore.getState()
    return shown.draftId === draftId || (made !== null && shown.sessionId === made && newSessionDraft.draftId === draftId)
  }

  function findShown(): Composer | undefined {
    const shown = [...shownComposers].filter((other) => isAt(other.target))
    const found = shown.find(({ editor }) => editor === composer.editor) ?? shown[0]
    home = found ?? home
    return found
  }
  const findTarget = () => (findShown() ?? home).target
  const readDraft = () => (apart ? { ...apart, recall: null } : getComposerText(findTarget().identity))
  /** Set when the words are for an earlier prompt. */
  const { recall: ownRecall } = readDraft()
  /** While another one is only being looked at, the draft lies behind it. */
  function readLookedAt() {
    const { text, recall } = readDraft()
    return recall !== ownRecall && text === recall?.shown ? recall : null
  }
  const readText = () => readLookedAt()?.setAside ?? readDraft().text
  /** All that would go out with a message. */
  function readParts(): unknown[] {
    const { text, attachments, drafts } = readContent(findTarget())
    // Nobody has written on when a file gets ready, whose id has an ending then, or when another window has stored a comment.
    const files = new Set(attachments.map(({ id }) => id.split('.', 1)[0]))
    return [text, ...files, ...drafts.flatMap((draft) => [draft.id, draft.text])]
  }

  const readSelection = () => findShown()?.editor.current?.getSelection()
  const { text: draft, inputMode: ownMode } = readDraft()
  const { start = draft.length, end = start } = readSelection() ?? {}
  let mark: TextMark = { text: draft, at: Math.min(at ?? start, draft.length) }
  let isRecorded = false
  let parts = readParts()
  /** What an earlier page has recorded is never for a command. */
  const isForShell = ownMode === 'shell' && at === undefined
  const isInOtherShell = () => readDraft().inputMode === 'shell' && !isForShell
  function isCommand(text: string): boolean {
    const target = findTarget()
    return isOpenCodeCommand(text, target) || parseComposerCommand(text, 'normal', target.sessionId !== null) !== null
  }
  /** The words were said before it, or over it. */
  const wasCommand = at === undefined && isCommand(draft)
  /** Words that are said over a selection take its place. */
  const selected = at === undefined ? draft.slice(start, end) : ''

  return {
    get target() {
      return findTarget()
    },
    /** Of what is written there: new sessions of two projects have one each. */
    get key() {
      return draftKey(findTarget().identity)
    },
    isAt,
    isShown() {
      const shown = findShown()
      return shown !== undefined && !isCovered(shown)
    },
    /** Since the button was pressed. */
    isUntouched: () => readText() === draft,
    isAtThisServer: () => home.target.runtimeKey === getRuntimeKey(),
    /** Its session was deleted. */
    isGone: () => home.target.sessionId !== null && isForgottenSession(home.target.sessionId),
    show() {
      useUIStore.getState().setSettingsDialogOpen(false)
      useUIStore.getState().closeMainSurfaces()
      const { sessionId, identity } = home.target
      if (sessionId) setCurrentSession(sessionId, identity.directory)
      else openNewSessionDraft(identity.directory === chatsProjectId ? { target: 'chat' } : { directoryOverride: identity.directory })
    },
    /** A message goes out with the model, the folder and whatever else is chosen now. */
    keepChosen() {
      if (findShown()) chosen = readChosen()
    },
    isLeftFor: ({ open, draftId }: NewSessionDraft) => home.target.draftId !== null && open && draftId !== home.target.draftId && !apart,
    /** So that the next session begins with an empty draft. */
    takeOut(): string {
      apart = takeContent(findTarget())
      return apart.text
    },
    /** It doesn't go out by itself: the user finds it in the next draft. */
    putBack(): void {
      if (!apart) return
      const content = apart
      const behind = content.text.length - mark.at
      apart = null
      giveBackContent(home.target, content)
      const text = readText()
      mark = { text, at: text.length - Math.max(0, behind) }
    },
    /** Where in the draft the words belong. */
    get at() {
      return mark.at
    },
    /** Until the recording is over nobody types here: the words come behind what is pasted, or written in another window. */
    endRecording() {
      isRecorded = true
      this.keepChosen()
    },
    /** What shows there is complete without the words: a command that was begun since, or an earlier prompt. */
    isForOthers(): boolean {
      const { text, inputMode } = readDraft()
      if (inputMode === 'shell') return isInOtherShell()
      if (readLookedAt()) return true
      const isBegunSince = mark.at === Infinity || (!wasCommand && !text.slice(0, mark.at).trim())
      return isBegunSince && isCommand(text)
    },
    isInOtherShell,
    selected,
    async awaitPrompt(): Promise<void> {
      while (isInOtherShell()) {
        await new Promise<void>((resolve) => {
          const stop = subscribeComposerTexts(() => {
            stop()
            resolve()
          })
        })
      }
    },
    /** Keeps to that place while somebody writes there, and tells of it. Answers what ends it. */
    follow(onWriting: () => void): () => void {
      const look = () => {
        const now = readParts()
        if (apart) return
        if (now.length === parts.length && now.every((part, index) => part === parts[index])) return
        parts = now
        const text = readText()
        const { recall } = readDraft()
        // Whoever goes on from an earlier prompt has another draft.
        if (recall !== ownRecall && recall && !readLookedAt()) mark = { text, at: Infinity }
        else mark = isRecorded || mark.at < mark.text.length ? moveMark(mark, text) : { text, at: text.length }
        onWriting()
      }
      // A draft that moves is empty for a moment.
      const lookLater = () => queueMicrotask(look)
      const stops = [subscribeComposerTexts(lookLater), useContextDraftsStore.subscribe(lookLater), useComposerInputStore.subscribe(lookLater)]
      return () => stops.forEach((stop) => stop())
    },
    /** `isLast`: nobody goes on writing behind them. */
    insert(words: string, isLast = false): void {
      if (isInOtherShell()) return restoreComposerText(findTarget().identity, words)
      const lookedAt = readLookedAt()
      const editor = lookedAt ? null : findShown()?.editor.current
      const text = readText()
      const from = Math.min(moveMark(mark, text).at, text.length)
      const { start, end } = (editor && readSelection()) ?? { start: from, end: from }
      // They were said over this, whatever is selected by now.
      const to = text.startsWith(selected, from) ? from + selected.length : from
      const fitting = fitInsertion(words, text.slice(0, from), text.slice(to))
      const added = isLast && to === text.length ? fitting.trimEnd() : fitting
      const whole = text.slice(0, from) + added + text.slice(to)
      const move = (place: number) => (place < from ? place : from + added.length + Math.max(0, place - to))
      // Typed at the beginning, "!" begins a shell command.
      if (editor && !whole.startsWith('!')) editor.replaceRange(from, to, added, move(start), move(end))
      else if (apart) apart = { ...apart, text: whole }
      else if (this.isGone()) giveBackContent(home.target, { ...noContent, text: words })
      else changeComposerText(findTarget().identity, lookedAt ? { recall: { ...lookedAt, setAside: whole } } : { text: whole })
    },
    /**
     * With what was chosen when the user sent, when the window shows another chat by now. `onRefused`: the session was archived since,
     * or the message is to be read back and nobody would see that.
     */
    send(send: HeldSend, onRefused: () => void): void {
      if (apart) {
        if (apart.text.startsWith('/') || useUIStore.getState().readbackEnabled) return onRefused()
        const { choice, draft } = chosen
        return void postMessage({ road: 'agent', target: home.target, content: apart, choice, draft, command: null, answersRequests: false, wantsQueued: null })
      }
      if (readDraft().inputMode === 'shell' || (isArchived() && !chosen.isArchived)) return onRefused()
      const shown = findShown()
      const keepsRequests = readRequests().some((id) => !chosen.requests.includes(id))
      if (shown) {
        const { activeElement: focused } = document
        const keepsFocus = focused !== null && focused !== document.body && !findCard(shown)?.contains(focused)
        return void send({ ...shown, keepsRequests, onSent: () => shown.onSent({ keepsFocus }) })
      }
      const { choice, draft: leftDraft } = chosen
      const offerToReadback = (_text: string, force: boolean) => {
        const isWanted = force || useUIStore.getState().readbackEnabled
        if (isWanted) onRefused()
        return isWanted
      }
      send({ ...home, readChoice: () => choice, onSent() {}, offerToReadback, leftDraft, keepsRequests })
    },
  }
}
