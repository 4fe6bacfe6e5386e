/**
 * Texts for the list of keyboard shortcuts: section titles, descriptions of single shortcuts and
 * some tips. Keys that are passed in appear as {shortcut}, {shortcuts} or {keys}; with Ctrl+K for
 * {keys}, waitingChord reads "Ctrl+K, then …". Other facts are written out, such as Stop being
 * pressed twice, Shift going to the agent before, Enter leading back to the previous session and
 * the three seconds between two keys. These do not follow the code that handles the keys, so a
 * change there has to be made here too.
 */
export const helpDialog = {
  'helpDialog.title': 'Keyboard shortcuts',
  'helpDialog.description': 'Everything that works by keys now.',
  'helpDialog.waitingChord': '{keys}, then …',
  'helpDialog.keptByBrowser': 'The browser keeps these keys, unless Morvalen is installed as an app.',

  'helpDialog.section.navigationCommands': 'Commands, message and models',
  'helpDialog.section.sessionManagement': 'Sessions',
  'helpDialog.section.panels': 'Tabs and panels',
  'helpDialog.section.interface': 'Window',
  'helpDialog.section.tips': 'Good to know',

  'helpDialog.item.leaveChatInput': 'Go on from the message to the next control',
  'helpDialog.item.cycleAgent': 'Next agent, with Shift the one before',
  'helpDialog.item.navigateModels': 'Go through the models',
  'helpDialog.item.adjustThinkingMode': 'Let the model think less or more',
  'helpDialog.item.cycleThinkingVariant': 'Next thinking level',
  'helpDialog.item.newWindow': 'New window',
  'helpDialog.item.abortActiveRun': 'Stop the agent, pressed twice',
  'helpDialog.item.leaveFileEditor': 'Go on from an open file to the next control',

  'helpDialog.proTips.commandPalette': '{shortcut} finds whatever has a name, by the beginnings of its words.',
  'helpDialog.proTips.recentSessions':
    'The sessions you used last stand at the top of the command palette: open it and press Enter to go back to the one before.',
  'helpDialog.proTips.terminal': 'In a terminal these work: {shortcuts}. Other shortcuts go to the program in it.',
  'helpDialog.proTips.leaderSequences': 'Two keys with a space between are pressed one after the other, within three seconds.',
} as const
