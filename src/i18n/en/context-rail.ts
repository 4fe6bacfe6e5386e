/**
 * Texts for the row of panel buttons, their descriptions and the dialog that chooses and orders
 * them. Counted texts come in pairs, and the caller has to pick the one that fits: Single for 1,
 * Plural for other numbers. Those for screen readers start with {label}, while the tooltips give
 * just the count. The text for pulls decides by itself: provider gitlab gives "Merges", and any
 * other value falls to the other branch, "Pulls". The drag instructions name Space, the arrow keys
 * and Escape, so they must change along with the keys that the list obeys.
 */
export const contextRail = {
  'contextRail.aria.rail': 'Panels',
  /** Leads back from a panel that lies over the chat. */
  'contextRail.chat': 'Chat',
  /** On phones, where a button has little room. */
  'contextRail.pulls': '{provider, select, gitlab {Merges} other {Pulls}}',
  'contextRail.chatAwaited': 'Chat. The agent waits for you.',

  'contextRail.surface.notes': 'Notes',
  'contextRail.surface.context.description': 'What the agent has in mind, and how full it is',
  'contextRail.surface.git.description': 'Commit, branch, pull and push',
  'contextRail.surface.git.changesCountAriaSingle': '{label}, {count} changed file',
  'contextRail.surface.git.changesCountAriaPlural': '{label}, {count} changed files',
  'contextRail.surface.git.changesCountTooltipSingle': '{count} changed file',
  'contextRail.surface.git.changesCountTooltipPlural': '{count} changed files',
  'contextRail.surface.pr.description': 'Read, review and merge',
  'contextRail.surface.diff.description': 'What changed in the files',
  'contextRail.surface.walkthrough.description': 'The changes, explained step by step',
  'contextRail.surface.editor.description': 'Browse, read and edit',
  'contextRail.surface.terminal.description': 'Run commands in this folder',
  'contextRail.surface.notes.description': 'Notes, to-dos and plans of this project',
  'contextRail.surface.browser.description': 'Web pages beside the chat',
  'contextRail.surface.chat.description': 'Beside the one you are in',
  'contextRail.surface.plugin.badgeAriaSingle': '{label}, {count} notice',
  'contextRail.surface.plugin.badgeAriaPlural': '{label}, {count} notices',
  'contextRail.surface.plugin.badgeTooltipSingle': '{count} notice',
  'contextRail.surface.plugin.badgeTooltipPlural': '{count} notices',

  'contextRail.configure.open': 'Choose panels',
  'contextRail.configure.dialogTitle': 'Panels',
  'contextRail.configure.dialogDescription': 'Choose which panels have a button, and drag them into order.',
  'contextRail.configure.reorder': 'Move {label}',
  'contextRail.configure.noneWarning': 'No panel has a button now.',
  'contextRail.configure.showAll': 'Show all',
  'contextRail.configure.dragInstructions':
    'Press Space to pick up an item, the arrow keys to move it, Space again to drop it, and Escape to leave it where it was.',
  'contextRail.configure.position': '{label}: {position} of {count}',
  'contextRail.configure.dragCancelled': 'The order stays as it was.',
} as const
