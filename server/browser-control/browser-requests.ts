import { randomUUID } from 'node:crypto'
import { type BrowserAction, type BrowserOutcome, longestBrowserAction } from '../../src/contract/browser-control'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import type { NoticeHub, WindowStream } from '../opencode/stream/message-stream'

type BrowserCaller = { call: { id: string; sessionID: string; directory?: string } | null; signal: AbortSignal }

type BrowserContext = { sessionId: string | null; directory: string | null }

export type BrowserProvider = (
  request: { action: BrowserAction; parameters: Record<string, unknown>; context: BrowserContext },
  signal: AbortSignal,
) => Promise<BrowserOutcome> | null

export type BrowserControl = {
  /** Has one of the windows do it. Rejects with a sentence for the agent. */
  ask(action: BrowserAction, parameters: Record<string, unknown>, caller: BrowserCaller): Promise<object>
  /** True for the first window that wants to do it, and only while somebody waits. */
  claim(requestId: string): boolean
  /** Asked before the windows. Null leaves it to them. */
  provideBy(provider: BrowserProvider): void
  /** False when nobody waits for it. */
  answer(requestId: string, outcome: BrowserOutcome): boolean
}

type Waiting = { sessionId: string | null; callId: string | null; isClaimed: boolean; end(outcome: BrowserOutcome): void }

/** After these nobody is left to read an answer. */
const ends = new Set(['session.execution.interrupted', 'session.execution.failed', 'session.execution.succeeded', 'session.deleted'])

type WindowRequest = { requestId: string } & Parameters<BrowserProvider>[0]

type Parts = { openCode: Pick<OpenCodeLink, 'onEvent'>; stream: Pick<WindowStream, 'hasWindows'>; notices: NoticeHub }

/** A window that has just been opened, or was out of touch, has not heard the first call. */
const repeatedAfter = 2_000

/** Windows that would rather leave it to others claim it within seconds. */
const longestUntilClaimed = 20_000

const longestError = 2_000

/** What the agent wants done in a page, until a window has done it. */
export function createBrowserControl({ openCode, stream, notices }: Parts, longestWait = longestBrowserAction): BrowserControl {
  const waiting = new Map<string, Waiting>()
  /** By session: the tab that it has opened last. */
  const lastTabs = new Map<string, string>()
  /** Sessions that have asked since the user has told them something. */
  const busy = new Set<string>()

  openCode.onEvent(({ type, data }) => {
    if (ends.has(type)) busy.delete(String(data.sessionID))
    if (type === 'session.deleted') lastTabs.delete(String(data.sessionID))
    for (const { sessionId, callId, end } of waiting.values()) {
      const isOver = ends.has(type) || (type === 'session.tool.failed' && data.id === callId)
      if (isOver && sessionId !== null && data.sessionID === sessionId) end({ ok: false, error: 'The session was stopped.' })
    }
  })

  function callWindows(request: WindowRequest, entry: Waiting, over: AbortSignal): void {
    const lastTabId = lastTabs.get(entry.sessionId ?? '') ?? null
    const isFirst = !busy.has(entry.sessionId ?? '')
    if (entry.sessionId) busy.add(entry.sessionId)
    const tell = () => {
      if (entry.isClaimed) return
      notices.publish('morvalen:browser-control-request', {
        ...request,
        lastTabId,
        isFirst,
        hasDriver: stream.hasWindows('browser-drivers'),
      })
    }
    const repeating = setInterval(tell, repeatedAfter)
    const claimTimer = setTimeout(() => {
      if (entry.isClaimed) return
      entry.end({
        ok: false,
        error: 'No window of the application answered. The user may have only small chat windows open, which show no pages.',
      })
    }, longestUntilClaimed)
    over.addEventListener('abort', () => {
      clearInterval(repeating)
      clearTimeout(claimTimer)
      notices.publish('morvalen:browser-control-ended', { requestId: request.requestId })
    })
    tell()
  }

  let provider: BrowserProvider | null = null

  return {
    ask: (action, parameters, { call, signal }) =>
      new Promise((resolve, reject) => {
        signal.throwIfAborted()
        const requestId = randomUUID()
        const context = { sessionId: call?.sessionID ?? null, directory: call?.directory ?? null }
        const over = new AbortController()
        const provided = provider?.({ action, parameters, context }, over.signal) ?? null
        if (!provided && !stream.hasWindows()) throw new Error('The user has no window of the application open, so there is no browser.')
        const giveUp = (error: string) => entry.end({ ok: false, error })
        const stop = () => giveUp('The call was stopped.')
        const timer = setTimeout(
          () => giveUp(`The page took too long: the action was given up after ${longestWait / 1000} seconds.`),
          longestWait,
        )
        const entry: Waiting = {
          sessionId: context.sessionId,
          callId: call?.id ?? null,
          isClaimed: provided !== null,
          end(outcome) {
            if (!waiting.delete(requestId)) return
            clearTimeout(timer)
            signal.removeEventListener('abort', stop)
            over.abort()
            const opened = outcome.ok && action === 'browser.open' ? outcome.data.tabId : undefined
            if (!provided && entry.sessionId && typeof opened === 'string') lastTabs.set(entry.sessionId, opened)
            if (outcome.ok) resolve(outcome.data)
            else reject(new Error(outcome.error.slice(0, longestError)))
          },
        }
        waiting.set(requestId, entry)
        signal.addEventListener('abort', stop)
        if (provided) provided.then(entry.end, (error: Error) => giveUp(error.message))
        else callWindows({ requestId, action, parameters, context }, entry, over.signal)
      }),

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
