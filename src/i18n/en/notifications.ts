/**
 * Words the switch for notifications and its outcomes. Being denied is kept apart from being off,
 * because the user then has to change the browser's site settings before the switch can help.
 */
export const notifications = {
  'notifications.switchOn': 'Turn notifications on',
  'notifications.switchOff': 'Turn notifications off',
  'notifications.on.title': 'Notifications are on',
  'notifications.on.description': 'While you are away, you are told when the agent is done, fails or needs you.',
  'notifications.off.title': 'Notifications are off',
  'notifications.denied.title': 'The browser blocks notifications',
  'notifications.denied.description': 'Allow them in the settings of this site, then try again.',
} as const
