/*
 * German texts for the strip of open sessions and the menu of a tab.
 */
import type { Dictionary } from '../translate'

/**
 * {title} comes first here while English has it last: the slot may stand wherever the grammar
 * wants it, as long as its name stays the same.
 */
export const header: Dictionary = {
  'header.sessionTabs.stripAria': 'Offene Sitzungen',
  'header.sessionTabs.tabMenuAria': 'Menü des Tabs',
  'header.sessionTabs.newTab': 'Neuer Tab',
  'header.sessionTabs.closeTab': 'Tab schließen',
  'header.sessionTabs.closeTabAria': '{title} schließen',
  'header.sessionTabs.closeOtherTabs': 'Andere Tabs schließen',
}
