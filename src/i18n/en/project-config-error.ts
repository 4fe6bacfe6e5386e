/**
 * Tells that a broken configuration file is ignored as a whole, so that its prohibitions do not
 * apply either.
 */
export const projectConfigError = {
  'projectConfigError.toast.title': 'OpenCode can’t use a configuration file: nothing in it counts, not even what it forbids',
  'projectConfigError.toast.hint': 'Correct the file, then try again.',
  'projectConfigError.toast.retrying': 'Trying…',
} as const
