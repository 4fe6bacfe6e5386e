/*
 * Checks where dictated words end up when the composer changes or disappears between recording and
 * insertion. The composers are stubs, while the stores and the register of shown composers are the
 * real ones and are not reset between tests. Each test therefore sets the state it needs, takes a
 * place, changes what is on screen and then looks at the place or the text.
 */
import { expect, test } from 'vitest'
import type { Composer, ComposerTarget } from '../chat/composer/composer-types'
import { sessionContentPlace } from '../sessions/drafts/content-place'
import { changeComposerText, getComposerText } from '../chat/composer/content/composer-texts'
import { emptyDraft, useSessionUiStore } from '../sessions/session-ui-store'
import { placeOf } from './composer-place'
import { shownComposers } from './shown-composers'

const common = {
  runtimeKey: 'server',
  directory: '/project',
  mentionDirectory: '/project',
  queueTarget: null,
  side: null,
  isPinned: false,
  isPromotedSide: false,
}
const session = { runtimeKey: 'server', directory: '/project', sessionId: 'made' }
const inSession: ComposerTarget = { ...common, ...sessionContentPlace(session), sessionId: 'made', draftId: null }
const inDraft: ComposerTarget = {
  ...common,
  identity: { ...session, sessionId: null },
  contextTarget: { directory: '/project', sessionKey: 'draft' },
  sessionId: null,
  draftId: 1,
}

/**
 * Makes this the one shown composer. Its editor is null, so inserted words go through the text
 * store unless a test supplies an editor.
 */
function show(target: ComposerTarget): Composer {
  const composer: Composer = {
    target,
    editor: { current: null },
    readChoice: () => null,
    offerToReadback: () => false,
    onSent() {},
    openTimeline() {},
  }
  shownComposers.clear()
  shownComposers.add(composer)
  return composer
}

/** A recording over a part of the draft. */
function speakOver(text: string, selected: string) {
  // The text has to be there before the place is taken, which remembers draft and selection at
  // that moment.
  changeComposerText(session, { text })
  const composer = show(inSession)
  const start = text.indexOf(selected)
  Object.assign(composer.editor, { current: { getSelection: () => ({ start, end: start + selected.length }) } })
  const place = placeOf(composer)
  place.endRecording()
  return place
}

test('words for a draft that has become a session go there, also when that was left', () => {
  useSessionUiStore.setState({ newSessionDraft: { ...emptyDraft, draftId: 1, open: true } })
  const place = placeOf(show(inDraft))
  // The draft is closed and has become the session "made", as after sending its first message.
  useSessionUiStore.setState({ newSessionDraft: { ...emptyDraft, draftId: 1 }, materializedDraftSessionId: 'made' })
  show(inSession)
  // The composer asks whenever it has got another address.
  expect(place.home.isShown()).toBe(true)
  // Nothing is shown now and a second draft is open; the words must still reach the session and
  // not that draft.
  shownComposers.clear()
  useSessionUiStore.setState({ newSessionDraft: { ...emptyDraft, draftId: 2, open: true }, materializedDraftSessionId: null })
  place.insert('words')
  expect(getComposerText(session).text.trim()).toBe('words')
})

test('a command that stood there before the words does not go out without them', () => {
  // The whole command was selected, so it was there before the words. It does not count as begun
  // since, and the words still belong with it.
  const place = speakOver('/undo', '/undo')
  expect(place.isForOthers()).toBe(false)
})

test('words that were said over a selection replace it, also when the chat was left', () => {
  const place = speakOver('Paint the old boat red', 'the old boat')
  // With no editor left, the replacement relies on the remembered text: the selection begins at 6
  // and is 12 characters long, so 6 to 18 is replaced.
  shownComposers.clear()
  place.insert('a new one')
  expect(getComposerText(session).text).toBe('Paint a new one red')
})
