/**
 * Texts for the header: the button for the sessions sidebar, the application menu and the tabs of
 * open sessions. The sidebar button has three wordings, one plain, one for when an agent waits in
 * another session and one with {shortcut}, so a change of its name concerns all three.
 * closeTabAria puts the tab's {title} into the spoken label, where closeTab alone would sound the
 * same for each tab.
 */
export const header = {
  'header.actions.openSessionsAria': 'Sessions sidebar',
  'header.actions.openSessionsAwaited': 'Sessions sidebar. The agent waits for you in another session.',
  'header.actions.openSessionsWithShortcut': 'Sessions sidebar {shortcut}',
  'header.actions.openAppMenuAria': 'Open the application menu',
  'header.actions.openAppMenu': 'Menu',
  'header.sessionTabs.stripAria': 'Open sessions',
  'header.sessionTabs.tabMenuAria': 'Tab menu',
  'header.sessionTabs.newTab': 'New tab',
  'header.sessionTabs.closeTab': 'Close tab',
  'header.sessionTabs.closeTabAria': 'Close {title}',
  'header.sessionTabs.closeOtherTabs': 'Close other tabs',
} as const
