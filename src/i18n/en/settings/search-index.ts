/**
 * Describes the message index and the actions on it. Several states are worded as a continuation
 * of the label "Index", such as "There is none.", and make little sense without it. Being off has
 * two texts, because a kept file still takes up space. Progress counts sessions, as in "40 of 120
 * sessions read." The ready text puts labels before its numbers, so that "Sessions: 1." needs no
 * singular form.
 */
export const searchIndex = {
  'settings.morvalen.messageSearch.field.index': 'Index',
  'settings.morvalen.messageSearch.actions.rebuild': 'Rebuild',
  'settings.morvalen.messageSearch.actions.delete': 'Delete',
  'settings.morvalen.messageSearch.actions.working': 'One moment…',
  'settings.morvalen.messageSearch.actions.failed': 'The index could not be changed. Try again in a moment.',
  'settings.morvalen.messageSearch.status.loading': 'Checking…',
  'settings.morvalen.messageSearch.status.error': 'Its state could not be read.',
  'settings.morvalen.messageSearch.status.off': 'There is none.',
  'settings.morvalen.messageSearch.status.offWithFile': 'Kept for later. It takes {size}.',
  'settings.morvalen.messageSearch.status.failed': 'Some messages could not be read from OpenCode.',
  'settings.morvalen.messageSearch.status.indexing': '{done} of {total} sessions read.',
  'settings.morvalen.messageSearch.status.ready': 'Sessions: {sessions}. Messages: {messages}. Size: {size}.',
} as const
