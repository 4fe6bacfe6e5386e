/**
 * Texts for the panels around the chat: what a panel shows, where it sits, its size, the menu of
 * its tabs and what it says when empty. Left, right and bottom each have two texts, a name under
 * zone and a command under moveTo, so a further place needs both. Some modes read differently from
 * their keys: pr is "Pull requests", diff is "Changes" and chat is "Other session", so search by
 * key and not by wording. The title of the embedded chat contains {sessionID}, which tells several
 * such frames apart.
 */
export const contextPanel = {
  'contextPanel.mode.context': 'Context',
  'contextPanel.mode.pr': 'Pull requests',
  'contextPanel.mode.diff': 'Changes',
  'contextPanel.mode.walkthrough': 'Walkthrough',
  'contextPanel.mode.files': 'Files',
  'contextPanel.mode.browser': 'Browser',
  'contextPanel.mode.chat': 'Other session',

  'contextPanel.zone.left': 'Left panel',
  'contextPanel.zone.right': 'Right panel',
  'contextPanel.zone.bottom': 'Bottom panel',
  'contextPanel.moveTo.left': 'Move to the left panel',
  'contextPanel.moveTo.right': 'Move to the right panel',
  'contextPanel.moveTo.bottom': 'Move to the bottom panel',

  'contextPanel.actions.close': 'Close panel',
  'contextPanel.actions.expand': 'Expand panel',
  'contextPanel.actions.restore': 'Restore panel size',
  'contextPanel.actions.resizePanelAria': 'Panel size',

  'contextPanel.tab.menu.close': 'Close',
  'contextPanel.tab.menu.closeOthers': 'Close others',
  'contextPanel.tab.menu.closeToLeft': 'Close to the left',
  'contextPanel.tab.menu.closeToRight': 'Close to the right',
  'contextPanel.tab.menu.closeAll': 'Close all',

  'contextPanel.fileTree.show': 'Show the file tree',
  'contextPanel.fileTree.hide': 'Hide the file tree',
  'contextPanel.noProject': 'No project is open',
  'contextPanel.editorEmpty.title': 'No file is open',
  'contextPanel.editorEmpty.description': 'Choose one in the file tree.',
  'contextPanel.iframe.sessionChatTitle': 'Chat of session {sessionID}',
} as const
