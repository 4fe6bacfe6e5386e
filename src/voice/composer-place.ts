import type { Composer } from '../chat/composer/composer-types'
import { giveBackContent, noContent, readContent } from '../chat/composer/content/composer-content'
import { changeComposerText, getComposerText, restoreComposerText, subscribeComposerTexts } from '../chat/composer/content/composer-texts'
import { moveMark, type TextMark } from '../kit/editor/text-mark'
import type { HeldSend } from '../chat/composer/submit/awaited-text'
import { isOpenCodeCommand, parseComposerCommand } from '../chat/composer/submit/composer-commands'
import { fitInsertion } from '../kit/editor/paste-text'
import { useComposerInputStore } from '../sessions/drafts/composer-input-store'
import { useContextDraftsStore } from '../sessions/drafts/context-drafts-store'
import { saveSeenComments } from '../sessions/drafts/save-open-comments'
import { useGlobalSessions } from '../sessions/lists/global-sessions'
import { listOpenRequests } from '../sessions/sending/open-requests'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { useUIStore } from '../shell/ui-store'
import { followHome } from './home-composer'
import { findCard } from './shown-composers'

/** Where words belong in a text. Those that are said over a selection take its place. */
export type WordsPlace = { at: number; selected: string }

export type DictationPlace = ReturnType<typeof placeOf>

/** In the draft of a composer: at its caret, or where the words of a recording belong that is over. */
export function placeOf(composer: Composer, given?: WordsPlace) {
  const home = followHome(composer)
  const isArchived = () => useGlobalSessions.getState().entityById.get(home.target.sessionId ?? '')?.time.archived !== undefined
  const readRequests = () => (home.target.sessionId ? listOpenRequests(home.target.sessionId) : [])
  const readChosen = () => ({
    choice: home.composer.readChoice(),
    draft: useSessionUiStore.getState().newSessionDraft,
    isArchived: isArchived(),
    requests: readRequests(),
  })
  let chosen = readChosen()

  const readDraft = () => getComposerText(home.target.identity)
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
    const { text, attachments, drafts } = readContent(home.target)
    // Nobody has written on when a file gets ready, whose id has an ending then, or when another window has stored a comment.
    const files = new Set(attachments.map(({ id }) => id.split('.', 1)[0]))
    return [text, ...files, ...drafts.flatMap((draft) => [draft.id, draft.text])]
  }

  const readSelection = () => home.findShown()?.editor.current?.getSelection()
  const { text: draft, inputMode: ownMode } = readDraft()
  const { start = draft.length, end = start } = readSelection() ?? {}
  const selected = given?.selected ?? draft.slice(start, end)
  let mark: TextMark = { text: draft, at: Math.min(given?.at ?? start, draft.length) }
  let isRecorded = given !== undefined
  let parts = readParts()
  /** What an earlier page has recorded is never for a command. */
  const isForShell = ownMode === 'shell' && !given
  const isInOtherShell = () => readDraft().inputMode === 'shell' && !isForShell
  function isCommand(text: string): boolean {
    const { target } = home
    return isOpenCodeCommand(text, target) || parseComposerCommand(text, 'normal', target.sessionId !== null, target.directory) !== null
  }
  /** The words were said before it, or over it. */
  const wasCommand = !given && isCommand(draft)

  return {
    home,
    get key() {
      return home.key
    },
    get at() {
      return mark.at
    },
    selected,
    /** Since the button was pressed. */
    isUntouched: () => readText() === draft,
    /** The message was sent, and another session is begun in the draft where it still is. */
    isOpenedAnew: () => home.target.draftId !== null && home.target.draftId !== chosen.draft.draftId,
    /** The message goes out with the model, the folder, the comments and whatever else is there when the user sends it. */
    keepChosen() {
      saveSeenComments(home.target)
      parts = readParts()
      chosen = readChosen()
    },
    /** Until the recording is over nobody types here: the words come behind what is pasted, or written in another window. */
    endRecording() {
      isRecorded = true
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
    /** Keeps to that place while somebody writes there, or the draft moves, and tells of it. Answers what ends it. */
    follow(onChange: (isWriting: boolean) => void): () => void {
      let isOver = false
      const look = () => {
        if (isOver) return
        const now = readParts()
        if (now.length === parts.length && now.every((part, index) => part === parts[index])) return onChange(false)
        parts = now
        const text = readText()
        const { recall } = readDraft()
        // Whoever goes on from an earlier prompt has another draft.
        if (recall !== ownRecall && recall && !readLookedAt()) mark = { text, at: Infinity }
        else mark = isRecorded || mark.at < mark.text.length ? moveMark(mark, text) : { text, at: text.length }
        onChange(true)
      }
      // A draft that moves is empty for a moment.
      const lookLater = () => queueMicrotask(look)
      const stops = [
        subscribeComposerTexts(lookLater),
        useContextDraftsStore.subscribe(lookLater),
        useComposerInputStore.subscribe(lookLater),
        // The draft on screen is pointed at another folder, and takes the message along.
        useSessionUiStore.subscribe(({ newSessionDraft: now }, { newSessionDraft: before }) => {
          const isMoved = now.target !== before.target || now.directoryOverride !== before.directoryOverride
          if (!isMoved || !now.open || now.draftId !== before.draftId || now.draftId !== home.target.draftId) return
          // A new session that was begun since is being set up for another message.
          if (now.draftId === chosen.draft.draftId) chosen = readChosen()
          else onChange(true)
        }),
      ]
      return () => {
        isOver = true
        stops.forEach((stop) => stop())
      }
    },
    /** `isLast`: nobody goes on writing behind them. */
    insert(words: string, isLast = false): void {
      const { target } = home
      if (isInOtherShell()) return restoreComposerText(target.identity, words)
      const lookedAt = readLookedAt()
      const editor = lookedAt ? null : home.findShown()?.editor.current
      const text = readText()
      const from = Math.min(moveMark(mark, text).at, text.length)
      // The words were said over this text, whatever is selected by now.
      const to = text.startsWith(selected, from) ? from + selected.length : from
      const fitting = fitInsertion(words, text.slice(0, from), text.slice(to))
      const added = isLast && to === text.length ? fitting.trimEnd() : fitting
      const whole = text.slice(0, from) + added + text.slice(to)
      const { start: caret, end: caretEnd } = (editor && readSelection()) ?? { start: from, end: from }
      const move = (place: number) => (place < from ? place : from + added.length + Math.max(0, place - to))
      // Typed at the beginning, "!" begins a shell command.
      if (editor && !whole.startsWith('!')) editor.replaceRange(from, to, added, move(caret), move(caretEnd))
      else if (home.isGone()) giveBackContent(target, { ...noContent, text: words })
      else changeComposerText(target.identity, lookedAt ? { recall: { ...lookedAt, setAside: whole } } : { text: whole })
    },
    /** `onRefused`: the session was archived or deleted since, or the message is to be read back and nobody would see that. */
    send(send: HeldSend, onRefused: () => void): void {
      if (home.isGone() || readDraft().inputMode === 'shell' || (isArchived() && !chosen.isArchived)) return onRefused()
      const shown = home.findShown()
      const { choice, draft, requests } = chosen
      const keepsRequests = readRequests().some((id) => !requests.includes(id))
      // Whoever has opened the same draft anew is about to begin another session there.
      const isLeft = !shown || (shown.target.draftId !== null && shown.target.draftId !== draft.draftId)
      const composer = {
        ...home.composer,
        keepsRequests,
        leavesOpenComments: true,
        ...(isLeft && { readChoice: () => choice, leftDraft: draft }),
      }
      if (shown) {
        const { activeElement: focused } = document
        const keepsFocus = focused !== null && focused !== document.body && !findCard(shown)?.contains(focused)
        return void send({ ...composer, onSent: (options) => shown.onSent({ ...options, keepsFocus }) })
      }
      const offerToReadback = (_text: string, force: boolean) => {
        const isWanted = force || useUIStore.getState().readbackEnabled
        if (isWanted) onRefused()
        return isWanted
      }
      send({ ...composer, onSent() {}, offerToReadback })
    },
  }
}
