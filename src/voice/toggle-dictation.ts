/*
 * Turns one call into a start, a retry, a notice or a finish, depending on the dictation found for
 * one chosen composer. The composer is picked first and brought into view if it is hidden; only
 * then is the store asked. With no composer on screen, the call waits for one and runs again from
 * the top.
 */
import type { Composer } from '../chat/composer/composer-types'
import { useConfigStore } from '../config/config-store'
import { translateNow } from '../i18n/translate-now'
import { getChatDirectory } from '../sessions/directories/chat-directory'
import { isUsedComposer } from '../sessions/drafts/content-place'
import { showChat } from '../shell/show-chat'
import { useUIStore } from '../shell/ui-store'
import { toast } from '../ui/toast'
import { placeOf } from './composer-place'
import { startDictation } from './dictation'
import { findDictation, useDictationStore } from './dictation-store'
import { findCard, shownComposers, untilComposerShown } from './shown-composers'

/** Begins a dictation in the composer that was used last; while one is recorded there, inserts it. One that has failed is tried again. */
export function toggleDictation(isStillMeant: () => boolean): void {
  // Asked anew on each run, because the wait for a composer can outlast the wish.
  if (!isStillMeant()) return
  const { requestSettingsJump } = useUIStore.getState()
  if (!useConfigStore.getState().dictationEnabled) {
    const action = { label: translateNow('chat.dictation.setUp'), onClick: () => requestSettingsJump('voice', 'voice.writer') }
    return void toast.info(translateNow('chat.dictation.switchedOff'), { action })
  }
  // A composer without a card counts as open, since the missing result becomes false.
  const isHidden = (composer: Composer) => Boolean(findCard(composer)?.closest('[inert]'))
  const all = [...shownComposers]
  const open = all.filter((one) => !isHidden(one))
  // With one open and two hidden, only the open one is a candidate, even if a hidden one was used
  // last.
  const composers = open.length > 0 ? open : all
  const composer = composers.find(({ target }) => isUsedComposer(target)) ?? composers[0]
  if (!composer) return void untilComposerShown().then(() => toggleDictation(isStillMeant))
  // Nobody is recorded unseen.
  if (isHidden(composer)) showChat(getChatDirectory() ?? '')
  const running = findDictation(useDictationStore.getState(), composer.target)
  // Any status other than the two named below leads to `finish()`, and so would a newly added one.
  if (!running) startDictation(placeOf(composer))
  else if (running.status === 'failed') void running.dictation.retry()
  else if (running.status === 'uploading') toast.info(translateNow('chat.dictation.offAwaited'))
  else void running.dictation.finish()
}
