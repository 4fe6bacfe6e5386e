/*
 * Turns actions and their keys into what people read: a name, a spelled-out text and key caps. The
 * text and the caps both handle unassigned keys first and both add the digits, so that what is
 * heard matches what is seen.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { Translate } from '../../../i18n/translate'
import { getActionNameKey } from '../../../shell/shortcuts/action-names'
import { getShortcutBinding, type ShortcutAction, type ShortcutOverrides } from '../../../shell/shortcuts/actions'
import { isUnassignedShortcut } from '../../../shell/shortcuts/binding'
import { KeyCap } from '../../../shell/shortcuts/key-cap'
import { formatShortcutBinding, spellShortcutBinding } from '../../../shell/shortcuts/labels'

/** Fixed actions have no name of their own; there the keys say enough. */
export function nameOf(action: ShortcutAction, t: Translate): string {
  const nameKey = getActionNameKey(action)
  // These are the default keys, whatever the overrides say, so the name stays the same.
  return nameKey ? t(nameKey) : formatShortcutBinding(action.defaultBinding)
}

/** Some actions take a digit together with their keys. */
export function digitsOf({ id }: ShortcutAction): string {
  return id === 'switch_session_tab' ? ' + 1…9' : id === 'switch_context_surface' ? ' + 1…0' : ''
}

/** For screen readers, and to be searched. */
export function spellKeys(action: ShortcutAction, overrides: ShortcutOverrides, t: Translate): string {
  // The binding is looked up here, whereas ShortcutKeys is handed one. That way the recorder can
  // show keys that aren't saved yet.
  const binding = getShortcutBinding(action.id, overrides)
  return isUnassignedShortcut(binding)
    ? t('settings.morvalen.keyboardShortcuts.unassigned')
    : spellShortcutBinding(binding) + digitsOf(action)
}

/** One key cap for each chord. */
export function ShortcutKeys({ action, binding }: { action: ShortcutAction; binding: string }) {
  const { t } = useI18n()
  if (isUnassignedShortcut(binding)) {
    return <span className="text-meta text-muted-foreground">{t('settings.morvalen.keyboardShortcuts.unassigned')}</span>
  }
  // Chords are separated by a space, so 'ctrl+k s' makes two caps. Their order stays left to right
  // in right-to-left languages, too.
  return (
    <span dir="ltr" className="flex items-center gap-1">
      {binding.split(' ').map((chord, index) => (
        <KeyCap key={index}>
          {formatShortcutBinding(chord)}
          {digitsOf(action)}
        </KeyCap>
      ))}
    </span>
  )
}
