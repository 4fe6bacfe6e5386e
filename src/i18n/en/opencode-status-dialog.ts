/**
 * Words a report on faults, from collecting it to copying or downloading it. The description
 * promises that nothing is sent without the user, so it has to change if the report ever goes out
 * by itself. The failed copy has a text of its own because the report still exists then and can be
 * downloaded or marked by hand.
 */
export const openCodeStatusDialog = {
  'openCodeStatusDialog.title': 'Report for finding faults',
  'openCodeStatusDialog.description':
    'How Morvalen, its server and OpenCode are, and what failed lately. It goes nowhere unless you send it.',
  'openCodeStatusDialog.collecting': 'Collecting…',
  'openCodeStatusDialog.complete': 'Complete',
  'openCodeStatusDialog.empty.noData': 'Nothing is known yet.',
  'openCodeStatusDialog.actions.copy': 'Copy',
  'openCodeStatusDialog.actions.download': 'Download',
  'openCodeStatusDialog.toast.copiedTitle': 'Report copied',
  'openCodeStatusDialog.toast.copiedDescription': 'You can paste it into a message or an issue.',
  'openCodeStatusDialog.toast.copyFailed': 'The report could not be copied. Download it, or mark its text.',
  'openCodeStatusDialog.toast.collectFailed': 'The report could not be written.',
} as const
