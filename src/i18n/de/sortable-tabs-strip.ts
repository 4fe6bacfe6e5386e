/*
 * German spoken texts for a row of tabs that can be moved by keyboard.
 */
import type { Dictionary } from '../translate'

/**
 * "Umschalt" is the German name of the Shift key. With label Notes, position 2 and count 5, the
 * text after a move reads "Notes: jetzt 2 von 5", so position has to count from 1.
 */
export const sortableTabsStrip: Dictionary = {
  'sortableTabsStrip.aria.tabs': 'Tabs',
  'sortableTabsStrip.aria.close': 'Tab {label} schließen',
  'sortableTabsStrip.aria.moveHint': 'Alt, Umschalt und eine Pfeiltaste verschieben den Tab.',
  'sortableTabsStrip.aria.moved': '{label}: jetzt {position} von {count}',
}
