import type { TranslationKey } from '../../i18n/translate'
import type { FixedActionId, ShortcutAction, ShortcutActionId } from './actions'

// Apart from the actions, so that the first screen, which needs those, need not bring forty names.

/** Actions with fixed keys have no name. */
export function getActionNameKey({ id, customizable }: ShortcutAction): TranslationKey | undefined {
  return customizable ? `settings.morvalen.keyboardShortcuts.action.${id as Exclude<ShortcutActionId, FixedActionId>}.label` : undefined
}
