/**
 * Holds what the small chat window says about pinning, changing to the main window and sessions
 * that are gone. The two texts on unsent messages differ in what they permit: one asks the user to
 * wait, the other promises that a second press closes the window and that the message is still
 * sent later, so it is true only as long as closing works that way. The curly apostrophes need no
 * escape, while a straight one would end the string.
 */
export const miniChat = {
  'miniChat.header.session': 'Session',
  'miniChat.header.newSession': 'New session',
  'miniChat.actions.pin': 'Keep above other windows',
  'miniChat.actions.unpin': 'Let other windows cover this one',
  'miniChat.actions.openMain': 'Open in the main window',
  'miniChat.actions.openMainFailed': 'The main window can’t be reached',
  'miniChat.actions.stillSending': 'A message is still on its way. Try again in a moment.',
  'miniChat.actions.stillSendingClose':
    'A message is still on its way. Press again to close all the same: it is sent when you look at another window.',
  'miniChat.unavailable.title': 'This session isn’t there',
  'miniChat.unavailable.description': 'It may have been deleted, or belong to another server. Choose another one above.',
  'miniChat.openSession': 'Open in a small window',
  'miniChat.openFailed': 'The small window could not be opened',
  'miniChat.tray.answerFailed': 'The request could not be answered',
} as const
