import type { Composer, ComposerTarget } from '../chat/composer/composer-types'
import { giveBackContent, noContent } from '../chat/composer/content/composer-content'
import { changeComposerText, getComposerText } from '../chat/composer/content/composer-texts'
import { submitComposer } from '../chat/composer/submit/submit-composer'
import { fitInsertion } from '../chat/editor/paste-text'
import { setCurrentSession } from '../sessions/current-session'
import { chatsProjectId } from '../sessions/directories/chat-directories'
import { draftKey } from '../sessions/drafts/composer-drafts'
import { openNewSessionDraft } from '../sessions/drafts/session-draft'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { useUIStore } from '../shell/ui-store'
import { isForgottenSession } from '../sync/forget-session'
import type { DictationPlace, TypedBehind } from './dictation'

/** The composers on screen that can be dictated into, by the key of what is written there. */
export const shownComposers = new Map<string, Composer>()

/** What is dictated goes to the chat in which it was begun, whatever the window shows by then. */
export function placeOf(composer: Composer): DictationPlace {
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

  function insert(text: string, typed = ''): void {
    const editor = findShown()?.editor.current
    if (!editor) return giveBack(typed ? fitInsertion(text, '', typed) + typed : text)
    const { start, end } = editor.getSelection()
    const before = editor.getText(Math.max(0, start - 1), start)
    // Typed alone, it needs no room behind it: the user may be in the middle of a word.
    editor.insertText(text ? fitInsertion(text, before, typed || editor.getText(end, end + 1)) + typed : fitInsertion(typed, before, ' '))
  }

  function insertBefore({ text: typed, at }: TypedBehind, text: string): boolean {
    const editor = findShown()?.editor.current
    const value = editor ? editor.getValue() : getComposerText(identity).text
    // A space may have come before it.
    const from = [at, at + 1].find((place) => value.startsWith(typed, place) && !value.charAt(place - 1).trim())
    if (from === undefined) return false
    const added = fitInsertion(text, value.charAt(from - 1), typed)
    if (!editor) {
      changeComposerText(identity, { text: value.slice(0, from) + added + value.slice(from) })
      return true
    }
    const { start, end } = editor.getSelection()
    const follow = (caret: number) => (caret < from ? caret : caret + added.length)
    editor.replaceRange(from, from, added, follow(start), follow(end))
    return true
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
    isAt,
    isShown: () => findShown() !== undefined,
    isGone: () => sessionId !== null && isForgottenSession(sessionId),
    show() {
      useUIStore.getState().closeMainSurfaces()
      if (sessionId) setCurrentSession(sessionId, identity.directory)
      else openNewSessionDraft(identity.directory === chatsProjectId ? { target: 'chat' } : { directoryOverride: identity.directory })
    },
    keepChosen: () => void (chosen = readChosen()),
    insert,
    insertBehind,
    insertBefore,
    findCaret: () => findShown()?.editor.current?.getSelection().start ?? 0,
    insertAndSend(text, typed) {
      insert(text, typed)
      const shown = findShown()
      // A command is looked at before it runs: the service may have heard, or made up, anything.
      if (text.startsWith('/') || getComposerText((shown ?? composer).target.identity).inputMode === 'shell') return
      if (shown) return void submitComposer(shown)
      const { choice, draft: leftDraft } = chosen
      void submitComposer({ ...composer, readChoice: () => choice, onSent() {}, offerToReadback: () => false }, { leftDraft })
    },
  }
}
