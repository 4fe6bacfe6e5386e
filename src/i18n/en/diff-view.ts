/**
 * Texts for viewing changes. The layout labels name the view that a click leads to, not the
 * present one. A single unchanged line has a text of its own with a fixed 1; {count} is for other
 * numbers, as in "12 unchanged lines".
 */
export const diffView = {
  'diffView.layout.switchToUnified': 'Show in one column',
  'diffView.layout.switchToSideBySide': 'Show side by side',
  'diffView.unchangedLine': '1 unchanged line',
  'diffView.unchangedLines': '{count} unchanged lines',
} as const
