/*
 * Joins the texts for archive, session list and scheduled tasks with those of the sidebar and of
 * titles written by a model. The result is one flat object, so a text is found by its whole key,
 * whichever module it came from.
 */
import { archive } from './sessions/archive'
import { sessionList } from './sessions/list'
import { scheduledTasks } from './sessions/scheduled-tasks'

/**
 * Later entries win in an object literal: a key found in two of the spread parts takes the text of
 * the later one, and the entries written out below override all three. A new key therefore has to
 * be unique across the parts, or a text disappears without an error at run time.
 */
export const sessions = {
  ...archive,
  ...sessionList,
  ...scheduledTasks,
  'sessions.sidebar.header.actions.newSession': 'New session',

  'sessions.sidebar.session.copyId.success': 'The session id is on the clipboard',
  'sessions.sidebar.session.copyId.error': 'The session id could not be copied',

  'sessions.sidebar.session.restore.error': 'The session could not be restored',
  'sessions.sidebar.session.restore.relocatedTitle': 'The session moved to its project',
  'sessions.sidebar.session.restore.relocatedDescription': 'Its folder no longer exists. It now works in {project}.',
  'sessions.sidebar.session.restore.relocateFailed': 'The session could not be moved to its project',

  'sessions.sidebar.session.menuHint.aiRename': 'Finds a title from the conversation',
  'sessions.sidebar.updateCheck.errorTitle': 'Could not look for updates',
  'sessions.sidebar.updateCheck.latestVersion': 'This is the newest version',
  'sessions.sidebar.updateCheck.noFeed': 'No source of updates is set',
  'sessions.sidebar.footer.actions.update': 'Update available',
  'sessions.sidebar.footer.actions.updateApp': 'Update the application',

  'sessions.aiRename.unsupported': 'Not available here',
  'sessions.aiRename.generating': 'A title is being written',
  'sessions.aiRename.noSmallModel': 'No small model is available for this',
  'sessions.aiRename.checking': 'Reading the conversation',
  'sessions.aiRename.noCompletedTurns': 'Needs at least one finished answer',
  'sessions.aiRename.failed': 'No title could be written',
} as const
