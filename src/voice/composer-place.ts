import type { Composer, ComposerTarget } from '../chat/composer/composer-types'
import { giveBackContent, noContent } from '../chat/composer/content/composer-content'
import { getComposerText } from '../chat/composer/content/composer-texts'
import { submitComposer } from '../chat/composer/submit/submit-composer'
import { fitInsertion } from '../chat/editor/paste-text'
import { setCurrentSession } from '../sessions/current-session'
import { draftKey } from '../sessions/drafts/composer-drafts'
import { openNewSessionDraft } from '../sessions/drafts/session-draft'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { useUIStore } from '../shell/ui-store'
import { isForgottenSession } from '../sync/forget-session'
import type { DictationPlace } from './dictation'

/** The composers on screen that can be dictated into, by their place. */
export const shownComposers = new Map<string, Composer>()

/** There is one draft of a new session at a time. A recording that failed there waits for the next one. */
export function placeKey({ draftId, identity }: ComposerTarget): string {
  return draftKey(draftId === null ? identity : { ...identity, directory: '' })
}

/** What is dictated goes to the chat in which it was begun, whatever the window shows by then. */
export function placeOf(composer: Composer): DictationPlace {
  const { target } = composer
  const { sessionId, draftId, identity } = target
  const key = placeKey(target)
  const readChosen = () => ({ choice: composer.readChoice(), draft: useSessionUiStore.getState().newSessionDraft })
  let chosen = readChosen()

  /** A draft can move to another project, and become a session. */
  function findShown(): Composer | undefined {
    return [...shownComposers.values()].find(({ target: shown }) => {
      if (draftKey(shown.identity) === draftKey(identity)) return true
      if (draftId === null) return false
      const { newSessionDraft, materializedDraftSessionId: made } = useSessionUiStore.getState()
      const isMadeOfIt = made !== null && shown.sessionId === made && newSessionDraft.draftId === draftId
      return isMadeOfIt || shown.draftId === draftId || shown.sessionId === chosen.draft.sessionId
    })
  }

  function insert(text: string): void {
    const editor = findShown()?.editor.current
    if (!editor) return giveBack(text)
    const { start, end } = editor.getSelection()
    editor.insertText(fitInsertion(text, editor.getText(Math.max(0, start - 1), start), editor.getText(end, end + 1)))
  }

  function insertBehind(text: string): void {
    const editor = findShown()?.editor.current
    if (!editor) return giveBack(text)
    const { start, end } = editor.getSelection()
    const { length } = editor.getValue()
    editor.replaceRange(length, length, fitInsertion(text, editor.getText(Math.max(0, length - 1), length), ''), start, end)
  }

  const giveBack = (text: string) => giveBackContent(target, { ...noContent, text, inputMode: getComposerText(identity).inputMode })

  return {
    key,
    draft: draftKey(identity),
    isShown: () => shownComposers.has(key),
    isGone: () => sessionId !== null && isForgottenSession(sessionId),
    show() {
      useUIStore.getState().closeMainSurfaces()
      if (sessionId) setCurrentSession(sessionId, identity.directory)
      else openNewSessionDraft()
    },
    keepChosen: () => void (chosen = readChosen()),
    insert,
    insertBehind,
    insertAndSend(text) {
      insert(text)
      const shown = findShown()
      // A command is looked at before it runs: the service may have heard, or made up, anything.
      if (text.startsWith('/') || getComposerText((shown ?? composer).target.identity).inputMode === 'shell') return
      if (shown) return void submitComposer(shown)
      const { choice, draft: leftDraft } = chosen
      void submitComposer({ ...composer, readChoice: () => choice, onSent() {}, offerToReadback: () => false }, { leftDraft })
    },
  }
}
