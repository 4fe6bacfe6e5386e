/**
 * English texts of the terminal itself: labels for input and scrollbar, copy and paste with their
 * failure messages, and the dialog that renames a terminal. The keys begin with `terminalView.`,
 * unlike the name of the constant.
 */
export const terminalViewport = {
  'terminalView.viewport.inputAria': 'Terminal input',
  'terminalView.viewport.scrollbarAria': 'Scroll the terminal',
  'terminalView.viewport.failed': 'The terminal couldn’t be shown. Reload the window to try again.',
  'terminalView.actions.copy': 'Copy',
  'terminalView.actions.paste': 'Paste',
  'terminalView.actions.addToChat': 'Add to chat',
  'terminalView.toast.copyFailed': 'The text couldn’t be copied',
  'terminalView.toast.pasteFailed': 'The clipboard couldn’t be read. Paste with the keyboard instead.',
  'terminalView.tabs.renameDialog.title': 'Rename terminal',
  'terminalView.tabs.renameDialog.placeholder': 'Name',
  'terminalView.tabs.renameDialog.cancel': 'Cancel',
  'terminalView.tabs.renameDialog.save': 'Rename',
} as const
