/*
 * Arabic spoken texts for a row of tabs that can be moved by keyboard.
 */
import type { Dictionary } from '../translate'

/**
 * Alt and Shift keep their Latin names, as on the keys. The text after a move takes three values:
 * label Notes, position 2 and count 5 are read as "Notes: now 2 of 5".
 */
export const sortableTabsStrip: Dictionary = {
  'sortableTabsStrip.aria.tabs': 'علامات التبويب',
  'sortableTabsStrip.aria.close': 'إغلاق علامة التبويب {label}',
  'sortableTabsStrip.aria.moveHint': 'تنقل Alt وShift مع أحد الأسهم علامة التبويب.',
  'sortableTabsStrip.aria.moved': '{label}: الآن {position} من {count}',
}
