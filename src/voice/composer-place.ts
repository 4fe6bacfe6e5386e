import type { Composer, ComposerTarget } from '../chat/composer/composer-types'
import { giveBackContent, noContent } from '../chat/composer/content/composer-content'
import { changeComposerText, getComposerText, subscribeComposerTexts } from '../chat/composer/content/composer-texts'
import { moveMark, type TextMark } from '../chat/composer/content/text-mark'
import type { HeldSend } from '../chat/composer/submit/awaited-text'
import { fitInsertion } from '../chat/editor/paste-text'
import { setCurrentSession } from '../sessions/current-session'
import { chatsProjectId } from '../sessions/directories/chat-directories'
import { draftKey } from '../sessions/drafts/composer-drafts'
import { openNewSessionDraft } from '../sessions/drafts/session-draft'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { useUIStore } from '../shell/ui-store'
import { isForgottenSession } from '../sync/forget-session'

/** The composers on screen that can be dictated into, by the key of what is written there. */
export const shownComposers = new Map<string, Composer>()

export type DictationPlace = ReturnType<typeof placeOf>

/**
 * What is dictated goes to the chat in which it was begun, whatever the window shows by then. `at`: where in the draft it belongs;
 * without it, to the caret.
 */
export function placeOf(composer: Composer, at?: number) {
  const { target } = composer
  const { sessionId, draftId, identity } = target
  const key = draftKey(identity)
  const readChosen = () => ({ choice: composer.readChoice(), draft: useSessionUiStore.getState().newSessionDraft })
  let chosen = readChosen()

  /** A draft can move to another project, and become a session. */
  function isAt(shown: ComposerTarget): boolean {
    if (draftKey(shown.identity) === key) return true
    if (draftId === null) return false
    const { newSessionDraft, materializedDraftSessionId: made } = useSessionUiStore.getState()
    const isMadeOfIt = made !== null && shown.sessionId === made && newSessionDraft.draftId === draftId
    return isMadeOfIt || shown.draftId === draftId || shown.sessionId === chosen.draft.sessionId
  }

  const findShown = () => [...shownComposers.values()].find(({ target: shown }) => isAt(shown))
  const findIdentity = () => (findShown() ?? composer).target.identity
  const readDraft = () => getComposerText(findIdentity())

  const readSelection = () => findShown()?.editor.current?.getSelection()
  const { text: draft } = readDraft()
  const { start = draft.length, end = start } = readSelection() ?? {}
  let mark: TextMark = { text: draft, at: Math.min(at ?? start, draft.length) }
  let isRecorded = false
  /** Words that are said over a selection take its place. */
  const selected = at === undefined ? draft.slice(start, end) : ''

  return {
    /** Of what is written there: new sessions of two projects have one each. */
    key,
    isAt,
    isShown: () => findShown() !== undefined,
    /** Its session was deleted. */
    isGone: () => sessionId !== null && isForgottenSession(sessionId),
    show() {
      useUIStore.getState().closeMainSurfaces()
      if (sessionId) setCurrentSession(sessionId, identity.directory)
      else openNewSessionDraft(identity.directory === chatsProjectId ? { target: 'chat' } : { directoryOverride: identity.directory })
    },
    /** A message goes out with the model, the folder and whatever else is chosen now. */
    keepChosen() {
      if (findShown()) chosen = readChosen()
    },
    /** Where in the draft the words belong. */
    get at() {
      return mark.at
    },
    /** Until the recording is over only other windows write here, and the words come behind theirs. */
    endRecording() {
      isRecorded = true
      this.keepChosen()
    },
    /** Keeps to that place while somebody writes there, and tells of it. Answers what ends it. */
    follow(onWriting: () => void): () => void {
      const look = () => {
        const { text, recall } = readDraft()
        if (text === mark.text) return
        // An earlier prompt that is only being looked at has no such place.
        if (!recall) mark = isRecorded || mark.at < mark.text.length ? moveMark(mark, text) : { text, at: text.length }
        onWriting()
      }
      // A draft that moves is empty for a moment.
      return subscribeComposerTexts(() => queueMicrotask(look))
    },
    insert(words: string): void {
      const editor = findShown()?.editor.current
      const { text, recall } = readDraft()
      const from = recall ? text.length : Math.min(moveMark(mark, text).at, text.length)
      const { start, end } = readSelection() ?? { start: from, end: from }
      const to = start === from && text.slice(start, end) === selected ? end : from
      const added = fitInsertion(words, text.slice(0, from), text.slice(to))
      const move = (place: number) => (place < from ? place : from + added.length + Math.max(0, place - to))
      if (editor) editor.replaceRange(from, to, added, move(start), move(end))
      else if (this.isGone()) giveBackContent(target, { ...noContent, text: words })
      else changeComposerText(findIdentity(), { text: text.slice(0, from) + added + text.slice(to) })
    },
    /** With what was chosen when the user sent, when the window shows another chat by now. */
    send(send: HeldSend): void {
      const { choice, draft: leftDraft } = chosen
      send(findShown() ?? { ...composer, readChoice: () => choice, onSent() {}, offerToReadback: () => false, leftDraft })
    },
  }
}
