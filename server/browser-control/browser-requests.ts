import { randomUUID } from 'node:crypto'
import { type BrowserOutcome, longestBrowserAction } from '../../src/contract/browser-control'
import type { WindowStream } from '../opencode/stream/message-stream'
import type { BrowserControl, BrowserProvider, NoticeHub, OpenCodeLink } from '../services'

type Waiting = { sessionId: string | null; callId: string | null; isClaimed: boolean; end(outcome: BrowserOutcome): void }

/** After these nobody is left to read an answer. */
const ends = new Set(['session.execution.interrupted', 'session.execution.failed', 'session.execution.succeeded', 'session.deleted'])

type Parts = { openCode: Pick<OpenCodeLink, 'onEvent'>; stream: Pick<WindowStream, 'hasWindows'>; notices: NoticeHub }

/** A window that has just been opened, or was out of touch, has not heard the first call. */
const repeatedAfter = 2_000

/** Windows that would rather leave it to others claim it within seconds. */
const longestUntilClaimed = 20_000

/** What the agent wants done in a page, until a window has done it. */
export function createBrowserControl({ openCode, stream, notices }: Parts, longestWait = longestBrowserAction): BrowserControl {
  const waiting = new Map<string, Waiting>()
  /** By session: the tab that it has opened last. */
  const lastTabs = new Map<string, string>()

  openCode.onEvent(({ type, data }) => {
    if (type === 'session.deleted') lastTabs.delete(String(data.sessionID))
    for (const { sessionId, callId, end } of waiting.values()) {
      const isOver = ends.has(type) || (type === 'session.tool.failed' && data.id === callId)
      if (isOver && sessionId !== null && data.sessionID === sessionId) end({ ok: false, error: 'The session was stopped.' })
    }
  })

  const askWindows: BrowserControl['ask'] = (action, parameters, { call, signal }) => new Promise((resolve, reject) => {
    signal.throwIfAborted()
    if (!stream.hasWindows()) throw new Error('The user has no window of the application open, so there is no browser.')
    const requestId = randomUUID()
    const giveUp = (error: string) => entry.end({ ok: false, error })
    const stop = () => giveUp('The call was stopped.')
    const timer = setTimeout(() => giveUp(`The page took too long: the action was given up after ${longestWait / 1000} seconds.`), longestWait)
    const claimTimer = setTimeout(() => {
      if (!entry.isClaimed) giveUp('No window of the application answered. The user may have only small chat windows open, which show no pages.')
    }, longestUntilClaimed)
    const entry: Waiting = {
      sessionId: call?.sessionID ?? null,
      callId: call?.id ?? null,
      isClaimed: false,
      end(outcome) {
        if (!waiting.delete(requestId)) return
        clearTimeout(timer)
        clearTimeout(claimTimer)
        clearInterval(repeating)
        signal.removeEventListener('abort', stop)
        notices.publish('morvalen:browser-control-ended', { requestId })
        const opened = outcome.ok && action === 'browser.open' ? outcome.data.tabId : undefined
        if (entry.sessionId && typeof opened === 'string') lastTabs.set(entry.sessionId, opened)
        if (outcome.ok) resolve(outcome.data)
        else reject(new Error(outcome.error))
      },
    }
    waiting.set(requestId, entry)
    signal.addEventListener('abort', stop)
    const context = { sessionId: entry.sessionId, directory: call?.directory ?? null }
    const lastTabId = lastTabs.get(entry.sessionId ?? '') ?? null
    const tell = () => {
      if (entry.isClaimed) return
      const hasDriver = stream.hasWindows('browser-drivers')
      notices.publish('morvalen:browser-control-request', { requestId, action, parameters, context, lastTabId, hasDriver })
    }
    const repeating = setInterval(tell, repeatedAfter)
    tell()
  })

  let provider: BrowserProvider | null = null

  return {
    async ask(action, parameters, caller) {
      const context = { sessionId: caller.call?.sessionID ?? null, directory: caller.call?.directory ?? null }
      const outcome = provider && (await provider({ action, parameters, context }, caller.signal))
      if (!outcome) return askWindows(action, parameters, caller)
      if (!outcome.ok) throw new Error(outcome.error)
      return outcome.data
    },

    provideBy: (chosen) => void (provider = chosen),

    claim(requestId) {
      const entry = waiting.get(requestId)
      if (!entry || entry.isClaimed) return false
      entry.isClaimed = true
      return true
    },

    answer(requestId, outcome) {
      const entry = waiting.get(requestId)
      if (!entry?.isClaimed) return false
      entry.end(outcome)
      return true
    },
  }
}
