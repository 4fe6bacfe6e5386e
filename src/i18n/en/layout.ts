/**
 * Names the main tabs and the Git sidebar, and says whether a view is still opening or has failed
 * to load.
 */
export const layout = {
  'layout.mainTab.chat': 'Chat',
  'layout.mainTab.terminal': 'Terminal',
  'layout.rightSidebar.git': 'Git',
  'layout.view.loadFailed': 'This part of Morvalen could not be loaded.',
  'layout.view.opening': 'Opening…',
} as const
