/*
 * German texts for bringing a session back, and for having a model write its title.
 */
import type { Dictionary } from '../translate'

/**
 * relocatedDescription speaks of "Ihren Ordner" and "Sie", both meaning the session in
 * relocatedTitle, so it cannot stand alone. The texts under aiRename tell two kinds of things
 * apart: work that goes on, as in checking and generating, and reasons for having no title, such
 * as a missing small model or a conversation without a finished answer.
 */
export const sessions: Dictionary = {
  'sessions.sidebar.session.restore.error': 'Die Sitzung konnte nicht wiederhergestellt werden',
  'sessions.sidebar.session.restore.relocatedTitle': 'Die Sitzung ist zu ihrem Projekt umgezogen',
  'sessions.sidebar.session.restore.relocatedDescription': 'Ihren Ordner gibt es nicht mehr. Sie arbeitet jetzt in {project}.',
  'sessions.sidebar.session.restore.relocateFailed': 'Die Sitzung konnte nicht zu ihrem Projekt umziehen',
  'sessions.sidebar.session.menuHint.aiRename': 'Findet einen Titel aus dem Gespräch',
  'sessions.aiRename.unsupported': 'Hier nicht verfügbar',
  'sessions.aiRename.generating': 'Ein Titel entsteht',
  'sessions.aiRename.noSmallModel': 'Dafür ist kein kleines Modell verfügbar',
  'sessions.aiRename.checking': 'Das Gespräch wird gelesen',
  'sessions.aiRename.noCompletedTurns': 'Braucht mindestens eine fertige Antwort',
  'sessions.aiRename.failed': 'Es konnte kein Titel geschrieben werden',
}
