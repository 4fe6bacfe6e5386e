/**
 * English texts for opening a preview, a short label and a longer title.
 */
export const terminalView = {
  'terminalView.preview.open': 'Open preview',
  'terminalView.preview.openTitle': 'Open in the application’s own browser',
} as const
