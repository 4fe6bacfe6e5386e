import { useSessionUiStore } from '../sessions/session-ui-store'
import { shortcutActionRegistry } from '../shell/shortcuts/action-registry'

// Nothing else of the voice is loaded before somebody uses it.

shortcutActionRegistry.register('toggle_dictation', () => {
  const { currentSessionId: pressedIn } = useSessionUiStore.getState()
  void import('./toggle-dictation').then(({ toggleDictation }) => {
    if (useSessionUiStore.getState().currentSessionId === pressedIn) toggleDictation()
  })
})
