/**
 * Words the choice of an application to open a path in. {app} takes a name, so the file manager's
 * own entry can fill it too: "Open in File Manager".
 */
export const openInApp = {
  'openInApp.actions.openInAria': 'Open in {app}',
  'openInApp.actions.chooseAppAria': 'Choose another application',
  'openInApp.actions.copyPath': 'Copy the path',
  'openInApp.fileManager': 'File Manager',
  'openInApp.searching': 'Looking for applications…',
  'openInApp.actions.refreshApps': 'Look for applications again',
  'openInApp.toast.pathCopied': 'The path has been copied',
  'openInApp.toast.failed': '{app} could not be opened',
} as const
