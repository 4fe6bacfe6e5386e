/**
 * Texts of the about dialog: two version labels, each with a {version} slot of its own to fill,
 * and a closing note.
 */
export const aboutDialog = {
  'aboutDialog.morvalenVersionLabel': 'Version {version}',
  'aboutDialog.openCodeVersionLabel': 'OpenCode {version}',
  'aboutDialog.footerNote': 'A companion for the OpenCode coding agent',
} as const
