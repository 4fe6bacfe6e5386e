import type { FormInfo, SessionInfo, SessionStructuredError } from '@opencode/client'
import type { SessionNoticeKind } from '../../src/contract/notifications'
import type { ServerEvents } from '../../src/contract/opencode'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import type { ServerText } from '../../src/contract/write-server-text'
import { readSetting } from '../../src/contract/settings'
import { questionOfForm } from '../../src/lib/question-of-form'
import { isSessionGone, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import type { Services } from '../services'
import { composeNotice } from './notice-texts'

type Needs = Pick<Services, 'openCode' | 'stream' | 'settings' | 'sessions' | 'log'>

const switches = {
  completion: 'notifyOnCompletion',
  subtask: 'notifyOnSubtasks',
  error: 'notifyOnError',
  question: 'notifyOnQuestion',
} as const

/** The ends of runs and the agent's forms it notices by itself. */
export type Notifier = {
  /** In the user's words and if they want to hear of such things. `message`: in place of the agent's last answer. */
  tell(kind: Exclude<SessionNoticeKind, 'subtask'>, sessionId: string, message?: ServerText): void
  /** In the caller's own words. */
  notify(notice: ServerEvents['morvalen:notification']): void
  /** Enters a reason for which a session goes on by itself: the end of its run is no news then. */
  keepQuietWhile(goesOn: (sessionId: string, hasFailed: boolean) => boolean): void
}

/** Tells the windows when a run has ended or waits for the user. Whether that is shown, each device decides for itself. */
export function createNotifier(services: Needs): Notifier {
  const { openCode, stream, settings, sessions, log } = services
  const continuations: Parameters<Notifier['keepQuietWhile']>[0][] = []
  const goesOn = (sessionId: string, hasFailed: boolean) => continuations.some((test) => test(sessionId, hasFailed))

  async function publish(...[cause, id, message]: Parameters<Notifier['tell']>): Promise<void> {
    const session = await readOpenCodeData<SessionInfo>(openCode, sessionPath(id), null)
    const kind = cause === 'completion' && session.parentID ? 'subtask' : cause
    if (!readSetting(settings.read(), switches[kind])) return
    // A side conversation is shown within the session it belongs to.
    const { morvalen: own } = sessions.metadata(id) as { morvalen?: MorvalenMetadata }
    const sessionId = (own?.kind === 'btw' && own.originalSessionID) || id
    const { directory } = session.location
    const texts = await composeNotice(services, { kind, session, message })
    const properties = { kind, ...texts, tag: `${kind}-${sessionId}`, sessionId, directory } satisfies ServerEvents['morvalen:notification']
    stream.publish({ type: 'morvalen:notification', properties }, directory)
  }

  function tell(...[cause, id, message]: Parameters<Notifier['tell']>): void {
    publish(cause, id, message).catch(async (error) => {
      if (openCode.state().ready && !(await isSessionGone(openCode, id)))
        log.warn('notifications', 'A notification could not be made', error)
    })
  }

  openCode.onEvent(({ type, data }) => {
    const sessionId = String(data.sessionID)
    if (type === 'session.execution.succeeded' && !goesOn(sessionId, false)) tell('completion', sessionId)
    if (type === 'session.execution.failed' && !goesOn(sessionId, true))
      tell('error', sessionId, (data.error as SessionStructuredError).message)
    if (type !== 'form.created') return
    const form = data.form as FormInfo
    // Forms outside a session belong to something that the user is doing just now, such as signing in.
    if (form.sessionID !== 'global') tell('question', form.sessionID, questionOfForm(form))
  })

  return {
    tell,
    notify: (notice) => stream.publish({ type: 'morvalen:notification', properties: notice }, notice.directory),
    keepQuietWhile: (test) => void continuations.push(test),
  }
}
