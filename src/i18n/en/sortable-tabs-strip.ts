/**
 * English texts of a tab strip for assistive technology; {label}, {position} and {count} are
 * places for values.
 */
export const sortableTabsStrip = {
  'sortableTabsStrip.aria.tabs': 'Tabs',
  'sortableTabsStrip.aria.close': 'Close {label} tab',
  'sortableTabsStrip.aria.moveHint': 'Alt, Shift and an arrow key move the tab.',
  'sortableTabsStrip.aria.moved': '{label}: now {position} of {count}',
} as const
