import { useSessionUiStore } from '../sessions/session-ui-store'
import { registerFooterButton } from '../chat/composer/footer/footer-entries'
import { commentButtons } from '../shell/chat/comment-buttons'
import { messageActions } from '../shell/chat/message-actions'
import { shortcutActionRegistry } from '../shell/shortcuts/action-registry'
import { DictationPlace } from './dictation-place'

// Nothing else of the voice is loaded before somebody uses it.

registerFooterButton(DictationPlace)
commentButtons.enter('dictation', () => import('./dictation-button').then((module) => module.DictationButton))
messageActions.enter('read-aloud', () => import('./reading/use-read-aloud-action').then((module) => module.useReadAloudAction))
shortcutActionRegistry.register('toggle_dictation', () => {
  const { currentSessionId: pressedIn } = useSessionUiStore.getState()
  const pressedAt = performance.now()
  // A microphone that goes on long after the keys were pressed would surprise.
  const isStillMeant = () => useSessionUiStore.getState().currentSessionId === pressedIn && performance.now() - pressedAt < 10_000
  void import('./toggle-dictation').then(({ toggleDictation }) => toggleDictation(isStillMeant))
})
