/**
 * Texts for the question before a link opens in another app, and for short messages about
 * sessions. The question has two descriptions: with {scheme} set to mailto, one reads "The app
 * that handles mailto links will open it", and the plain one does without a scheme. Two messages
 * tell of a deleted session, and sessionGoneTextKept promises that the typed text waits in a new
 * one, so it fits only where the text was really carried over. Likewise stopFailed leaves open
 * whether the agent still works, as the request did not reach it.
 */
export const notices = {
  'chat.appLink.confirm.title': 'Open this link in another app?',
  'chat.appLink.confirm.description': 'The app that handles {scheme} links will open it.',
  'chat.appLink.confirm.descriptionPlain': 'Another app on this device will open it.',
  'chat.appLink.confirm.cancel': 'Cancel',
  'chat.appLink.confirm.trustAndOpen': 'Always open these',
  'chat.appLink.confirm.open': 'Open',

  'chat.toast.sessionGone': 'That session no longer exists',
  'chat.toast.stopFailed': 'The agent was not reached, and may still be at work. Press Stop again.',
  'chat.toast.sessionGoneTextKept': 'The session you were writing in was deleted. Your text waits in a new one.',
  'chat.toast.opencodeRestartInterrupted.openSession': 'Open session',
  'chat.toast.permission.title': 'Permission needed',
  'chat.toast.permission.description': 'Agent needs your approval',
  'chat.toast.form.description': 'Agent has a question for you',
  'chat.toast.openSession': 'Open session',
} as const
