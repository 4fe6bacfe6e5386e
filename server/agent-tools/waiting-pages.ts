/*
 * Keeps, in memory, the pages whose tool call is held open for the user. A page enters through
 * wait and leaves through the end function of its entry, whether by an answer, a message of the
 * user, the end of the session's run or an aborted request. The first of these settles the
 * promise, and the stream is told of both the start and the end.
 */
import type { PageAnswer } from '../../src/contract/agent-tools'
import type { PageNotice } from '../../src/contract/sessions'
import type { Notifier } from '../notifications/notifier'
import type { OpenCodeEvent, OpenCodeLink } from '../opencode/link/open-code-link'
import type { MessageStream } from '../opencode/stream/message-stream'

/** Not answered: the user wrote a message instead. */
export type PageOutcome = ({ answered: true } & PageAnswer) | { answered: false }

export type WaitingPages = {
  list(): PageNotice[]
  /** Rejects when the call ends in another way. */
  wait(page: PageNotice, signal: AbortSignal): Promise<PageOutcome>
  /** False when the page waits no longer. */
  answer(sessionID: string, callID: string, answer: PageAnswer): boolean
}

type Waiting = { page: PageNotice; end(outcome: PageOutcome | null): void }

/** After these nobody is left to read an answer. */
const ends = new Set(['session.execution.interrupted', 'session.execution.failed', 'session.execution.succeeded', 'session.deleted'])

export function createWaitingPages(openCode: Pick<OpenCodeLink, 'onEvent'>, stream: MessageStream, notifier: Notifier): WaitingPages {
  const waiting = new Set<Waiting>()
  const tell = (type: string, page: PageNotice) => stream.publish({ type, properties: page }, page.directory)

  openCode.onEvent(({ type, data }: OpenCodeEvent) => {
    // An entry may delete itself during this loop, which a Set allows. One event can end several
    // pages of the same session.
    for (const { page, end } of waiting) {
      if (page.sessionID !== data.sessionID) continue
      // Only an item of the user counts as a reply; other items in the inbox leave the page
      // waiting.
      if (type === 'session.inbox.enqueued' && (data.item as { type: string }).type === 'user') end({ answered: false })
      else if (ends.has(type) || (type === 'session.tool.failed' && data.id === page.id)) end(null)
    }
  })

  return {
    list: () => [...waiting].map(({ page }) => page),

    wait: (page, signal) =>
      new Promise((resolve, reject) => {
        // A signal that is already aborted fires no event any more, so the entry would stay
        // behind. Thrown here, the error rejects the promise.
        signal.throwIfAborted()
        const entry: Waiting = {
          page,
          end(outcome) {
            // The delete succeeds once, so a later cause, such as an abort after the answer,
            // neither settles the page again nor tells of it twice.
            if (!waiting.delete(entry)) return
            tell('morvalen:page-settled', page)
            if (outcome) resolve(outcome)
            else reject(new Error('The page was not answered.'))
          },
        }
        // The entry is in the set before anyone is told, so that list already holds the page when
        // they ask.
        waiting.add(entry)
        signal.addEventListener('abort', () => entry.end(null))
        tell('morvalen:page-waiting', page)
        notifier.tell('question', page.sessionID, page.title ?? '')
      }),

    answer(sessionID, callID, answer) {
      // Both ids must match. False tells the caller that the page was settled before or was never
      // waiting.
      const entry = [...waiting].find(({ page }) => page.sessionID === sessionID && page.id === callID)
      entry?.end({ answered: true, ...answer })
      return entry !== undefined
    },
  }
}
