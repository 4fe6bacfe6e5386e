import { ShortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import { ShortcutDispatcher } from '../../shell/shortcuts/dispatcher'
import { getSelectionOffer } from '../../shell/shortcuts/selection-offer'
import { isImeComposing } from '../../ui/ime-composing'

/**
 * While selected text is on offer for the message, its shortcut takes it and Escape lets it go, whatever else they do.
 * Answers whether the key press was used.
 */
export function createSelectionKeys(getBinding: () => string) {
  const registry = new ShortcutActionRegistry()
  registry.register('add_selection_to_chat', () => getSelectionOffer()?.addToChat())
  const dispatcher = new ShortcutDispatcher({ registry, getBinding })
  let lastGeneration = -1

  return {
    take(event: KeyboardEvent): boolean {
      const offer = getSelectionOffer()
      const generation = offer?.getGeneration() ?? -1
      if (generation !== lastGeneration) dispatcher.clear()
      lastGeneration = generation
      if (!offer?.isOffered()) return false
      if (isImeComposing(event)) {
        dispatcher.clear()
        return false
      }
      if (event.key !== 'Escape') return dispatcher.dispatch(event)
      dispatcher.clear()
      return offer.dismiss()
    },
    forget: () => dispatcher.handleBlur(),
  }
}
