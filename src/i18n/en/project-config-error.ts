export const projectConfigError = {
  'projectConfigError.toast.title': 'OpenCode cannot read this project’s configuration',
  'projectConfigError.toast.unknownFile': 'A file of its configuration',
  'projectConfigError.toast.hint': 'Correct the file, then try again.',
  'projectConfigError.toast.retrying': 'Trying…',
} as const
