import type { Composer } from '../chat/composer/composer-types'
import { type ComposerContent, giveBackContent } from '../chat/composer/content/composer-content'
import { changeComposerText, getComposerText } from '../chat/composer/content/composer-texts'
import { postMessage } from '../chat/outbox/deliver'
import type { NewMessage } from '../chat/outbox/outbox'
import { useUIStore } from '../shell/ui-store'
import { type DictationPlace, placeOf, putWords, type WordsPlace } from './composer-place'

/** It waits for its words while another session is begun in its draft. All of it is kept with the recording, so that it outlives the page. */
export type DraftlessMessage = WordsPlace & { message: NewMessage }

/**
 * Answers whether it went out. Nobody sees it: no command runs, and nothing goes unread that is to be read back. The user finds these in
 * the next draft.
 */
export function sendDraftless({ message, ...place }: DraftlessMessage, words: string): boolean {
  const { content, target } = message
  const whole = words ? { ...content, text: putWords(words, content.text, place, true).whole } : content
  const isToBeSeen = !words || /^[/!]/.test(words) || whole.text.startsWith('/') || useUIStore.getState().readbackEnabled
  if (isToBeSeen) giveBackContent(target, whole)
  else void postMessage({ ...message, content: whole })
  return !isToBeSeen
}

/** It still lacks its words. Answers where in the draft they belong. */
export function returnToDraft(composer: Composer, content: ComposerContent, { at, selected }: WordsPlace): DictationPlace {
  const { identity } = composer.target
  const { text: held } = getComposerText(identity)
  // An earlier page may have ended right after it had done this.
  const isBack = `\n\n${held}`.endsWith(`\n\n${content.text}`)
  giveBackContent(composer.target, isBack ? { ...content, text: '' } : content)
  // Words alone become a paragraph of their own, too.
  if (!content.text && held.trim()) changeComposerText(identity, { text: `${held.trimEnd()}\n\n` })
  const { length } = getComposerText(identity).text
  return placeOf(composer, { at: length - Math.max(0, content.text.length - at), selected })
}
