/*
 * Decides whether an action can have certain keys and what the user should be told about it.
 * Conflicts are cut down to the actions that matter to the user and then weighed by kind, with two
 * grounds for refusal that end the judgement at once. Nothing is changed here: callers act on
 * isRefused and takesOver.
 */
import type { Translate } from '../../../i18n/translate'
import { isWebRuntime } from '../../../runtime/platform'
import type { ShortcutAction, ShortcutOverrides } from '../../../shell/shortcuts/actions'
import { findShortcutConflicts, isBrowserReservedBinding, isNeededEverywhere } from '../../../shell/shortcuts/conflicts'
import { listCustomizableShortcutActions } from './customizable-actions'
import { nameOf, spellKeys } from './shortcut-keys'

type Judgement = {
  /** What speaks against the keys, in plain words. */
  remarks: readonly string[]
  /** The keys can't be given to the action. */
  isRefused: boolean
  /** Another action loses them. */
  takesOver: boolean
}

export function judgeBinding(action: ShortcutAction, binding: string, overrides: ShortcutOverrides, t: Translate): Judgement {
  // What this window can't do yet has keys, too, but nobody misses them.
  const known = new Set(listCustomizableShortcutActions())
  // Fixed and desktop actions count even if they aren't in the list above.
  const isOffered = (other: ShortcutAction) => known.has(other) || !other.customizable || other.category === 'desktop'
  const conflicts = findShortcutConflicts(action.id, binding, overrides).filter(({ action: other }) => isOffered(other))
  const of = (kind: (typeof conflicts)[number]['kind']) =>
    conflicts.filter((conflict) => conflict.kind === kind).map((conflict) => conflict.action)
  if (of('internal').length > 0) {
    return { remarks: [t('settings.morvalen.keyboardShortcuts.error.internalConflict')], isRefused: true, takesOver: false }
  }
  if (action.category === 'desktop' && isNeededEverywhere(binding)) {
    return { remarks: [t('settings.morvalen.keyboardShortcuts.error.neededEverywhere')], isRefused: true, takesOver: false }
  }
  // A prefix conflict refuses the keys, and its remark replaces those on exact and contextual
  // ones. Only the first such action is named.
  const [blocking] = of('prefix')
  const exact = of('exact')
  const remarks = blocking
    ? [
        t('settings.morvalen.keyboardShortcuts.error.prefixConflict', {
          action: nameOf(blocking, t),
          keys: spellKeys(blocking, overrides, t),
        }),
      ]
    : [
        ...exact.map((other) => t('settings.morvalen.keyboardShortcuts.error.exactConflict', { action: nameOf(other, t) })),
        ...of('contextual-prefix').map((other) =>
          t('settings.morvalen.keyboardShortcuts.warning.contextualPrefix', { action: nameOf(other, t) }),
        ),
      ]
  // This is a warning only: it joins the other remarks and doesn't refuse the keys.
  if (isBrowserReservedBinding(binding) && isWebRuntime())
    remarks.push(t('settings.morvalen.keyboardShortcuts.warning.riskyBrowserShortcut'))
  // Both flags can be true at once, so a caller has to look at isRefused before it lets keys be
  // taken over.
  return { remarks, isRefused: blocking !== undefined, takesOver: exact.length > 0 }
}
