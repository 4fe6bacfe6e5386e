import { shortcutActionRegistry } from '../shell/shortcuts/action-registry'

// Nothing else of the voice is loaded before somebody uses it.

shortcutActionRegistry.register('toggle_dictation', () => {
  void import('./toggle-dictation').then((module) => module.toggleDictation())
})
