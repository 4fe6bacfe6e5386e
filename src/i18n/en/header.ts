export const header = {
  'header.actions.openSessionsAria': 'Sessions sidebar',
  'header.actions.openSessionsWithShortcut': 'Sessions sidebar {shortcut}',
  'header.actions.openAppMenuAria': 'Open the application menu',
  'header.actions.openAppMenu': 'Menu',
} as const
