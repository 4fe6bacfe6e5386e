/**
 * Title and explanation for a start in which the usual server did not answer and the window turned
 * to the one on this machine.
 */
export const desktopHostSwitcher = {
  'desktopHostSwitcher.startup.title': 'Your usual server could not be reached',
  'desktopHostSwitcher.startup.fellBackToLocal': 'This window works with the server on this machine instead.',
} as const
