/*
 * Holds the English wording under stable keys and turns it both ways: from a key and its values
 * into a sentence, and from a bare sentence back to its key. A text is thus either an object with
 * a key, which can still be translated, or a plain string, which stays as it is. The wording of a
 * task's error uses both ways in turn: a string is first looked up here, then written in English,
 * and the keyed form is kept beside it when there is one.
 */
import { fillIn, type Language, type ServerText, writeServerText } from './write-server-text'

// What the server words itself, for notices, scheduled tasks, goals and isolated spaces. It is sent by its key as well as in English, so that everybody
// can read it in their own language: i18n/<locale>/server.json has the others.

export const serverTexts = {
  'server.notice.completion': 'Done: {session_name}',
  'server.notice.subtask': 'Subagent done: {session_name}',
  'server.notice.error': 'Failed: {session_name}',
  'server.notice.question': 'Waits for you: {session_name}',
  'server.notice.scheduledTask': 'Scheduled task: {name}',
  'server.notice.permission': 'Permission for {action} {resources}',
  'server.notice.untitledSession': 'Untitled session',
  'server.notice.opencodeRestarted': 'OpenCode was restarted',
  'server.notice.agentStopped': 'The agent was at work and has stopped. Tell it to go on when you are ready.',

  'server.task.missed': 'The server was off, or the computer asleep, on {time}.',
  'server.task.projectClosed': 'Its project was closed when it was due.',
  'server.task.begunLate': 'The run of {time} begins only now: the server was off, the computer asleep or OpenCode away.',
  'server.task.opencodeGone': 'OpenCode has been unreachable since {time}.',
  'server.task.opencodeAway': 'OpenCode could not be reached on {time}. The task runs as soon as it is back.',
  'server.task.formerWaits': 'The run before waits for you, so the one on {time} was left out.',
  'server.task.formerWorks': 'The run before was still at work, so the one on {time} was left out.',
  'server.task.fileChanged': 'Its file has changed since you allowed it. Read it, and switch the task on again.',
  'server.task.fileNotAllowed': 'Nobody has allowed this file on this machine yet. Read it, and switch the task on again.',
  'server.task.commandUnknown':
    'Only OpenCode knows what its command says, so each run has to be allowed. Read it, and switch the task on again.',
  'server.task.fileTooLarge': 'The file is larger than it may be.',
  'server.task.noPrompt': 'The file has no prompt.',
  'server.task.noTimezone': 'Its “timezone” is the name of no time zone.',
  'server.task.noSchedule': 'Its “schedule” is no schedule of five fields.',
  'server.task.noModel': 'Its “model” has to be written as provider/model.',
  'server.task.targetGone': 'Its session was deleted or is in the archive. The task is switched off.',
  'server.task.sessionUnknown': 'OpenCode does not know its session at the moment.',
  'server.task.promptWaits': 'Its prompt waits in the queue of its session until you go on there.',
  'server.task.targetHasGoal': 'Its session has a goal of its own that is not reached yet.',
  'server.task.takenFromQueue': 'Its prompt was taken out of the queue.',
  'server.task.sessionDeleted': 'Its session was deleted.',
  'server.task.sessionArchived': 'Its session was archived.',
  'server.task.agentFailed': 'The agent could not finish.',
  'server.task.unconfirmed': 'OpenCode did not confirm its command. See whether the agent works at it before you run the task again.',
  'server.task.stopped': 'It was stopped.',
  'server.task.opencodeEnded': 'OpenCode ended before the agent was done.',
  'server.task.goalPaused': 'Its goal was paused.',
  'server.task.goalMissed': 'Its goal was not reached.',

  'server.goal.unanswered': 'The agent has not answered.',
  'server.goal.cutOff': 'The last turn was cut off.',
  'server.goal.forgotten': 'The server was off for a long time. Let the goal go on if it still matters.',
  'server.goal.spaceStopped': 'The isolated space was stopped. Let the goal go on if it still matters.',
  'server.goal.tokensUsed': 'The goal has used up its tokens.',
  'server.goal.turnsUsed': 'The goal has had all of its turns.',
  'server.goal.needsKey': 'The model’s provider needs its key again.',

  'server.space.changed': 'The space stays, because something was changed there meanwhile.',
  'server.space.hasRepositories': 'The space stays, because it holds repositories of their own that were not brought over.',
  'server.space.messagesWait': 'The space stays, because messages wait there.',
  'server.space.agentWorks': 'The space stays, because an agent is at work there.',

  'server.config.savedForLater': 'Saved. It takes effect when the sessions at work are done.',

  'server.signIn.connected': 'Morvalen is connected to {service}. You can close this page.',
  'server.signIn.denied': 'Morvalen was not connected. You can close this page.',
  'server.signIn.refused': '{service} has refused the sign-in. Begin it again in Morvalen.',
  'server.signIn.unreachable': '{service} could not be asked. Begin the sign-in again in Morvalen.',
  'server.signIn.ended': 'This sign-in has ended. Begin it again in Morvalen.',
} as const

/**
 * The union of the literal keys above, so an entry that is added or renamed there changes this
 * type too, and a misspelt key does not compile where the type is asked for.
 */
export type ServerTextKey = keyof typeof serverTexts

/**
 * Looks the template up in the table above and leaves the placeholders to `fillIn`. The names in
 * braces, such as {time} or {session_name}, are therefore what the sender's values have to be
 * called; renaming one here means renaming it there.
 */
const english: Language = { locale: 'en', translate: (key, values) => fillIn(serverTexts[key], values) }

/**
 * Takes both forms of a text, keyed or plain, and always writes with the English table, whatever
 * language the reader has. Callers that also want it translatable have to keep the keyed form
 * themselves, as the result is a mere string.
 */
export function writeInEnglish(text: ServerText): string {
  return writeServerText(text, english)
}

/** Where there are only the English words, as in a failure or in the metadata of a session. */
export function recognizeServerText(text: string): ServerText {
  // Compares with the whole template, letter for letter. "The agent could not finish." is found as
  // server.task.agentFailed, but "Done: Tests" is not, since its template still reads "Done:
  // {session_name}". A text stored before its wording here was changed is no longer found either.
  // Should two keys ever share one wording, the upper one wins.
  const key = (Object.keys(serverTexts) as ServerTextKey[]).find((one) => serverTexts[one] === text)
  // Only the key is given back, without values, which is enough for a sentence that has no
  // placeholders. Without a match the text itself is returned, so no words get lost.
  return key ? { key } : text
}
