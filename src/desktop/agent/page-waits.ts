import { pause } from '../../lib/pause'
import { askView } from '../browser/page-view/page-view'
import type { PageTab } from '../browser/page-view/page-tab'

/** A page that is read while it changes the place of its buttons is read in vain. */
const quietTime = 100
const look = 50
export const longestScript = 15_000
/** What a script answers and the page that it has led to may arrive in either order. */
const lateAnswer = 500

/** False when the page still loads after this time. */
export async function waitUntilSettled(tab: PageTab, signal: AbortSignal, longest = 10_000): Promise<boolean> {
  const { view, closed } = tab
  const end = Date.now() + longest
  let quietSince = Date.now()
  while (!closed.aborted && !signal.aborted) {
    const now = Date.now()
    if (tab.isOnItsWay || askView(() => view.isLoading(), false)) quietSince = now + 1
    else if (now - quietSince >= quietTime) return true
    if (now >= end) return false
    await pause(look)
  }
  return false
}

/** Ends also when the page never answers: because it shows a message of its own, has gone on to another page, or was closed. */
export async function runScript({ view, closed }: PageTab, code: string, signal: AbortSignal, longest = longestScript): Promise<unknown> {
  const stop = new AbortController()
  const refuse = (when: AbortSignal, message: string, delay = 0) =>
    new Promise<never>((_resolve, reject) => {
      const fail = () => void setTimeout(() => reject(new Error(message)), delay)
      if (when.aborted) fail()
      else when.addEventListener('abort', fail, { once: true, signal: stop.signal })
    })
  const left = new AbortController()
  view.addEventListener('did-navigate', () => left.abort(), { signal: stop.signal })
  try {
    return await Promise.race([
      view.executeJavaScript(code, true),
      refuse(closed, 'The tab was closed'),
      refuse(signal, 'Nobody waits for this any more'),
      refuse(left.signal, 'The page was left before it answered. Take a new snapshot.', lateAnswer),
      ...(longest < Infinity
        ? [refuse(AbortSignal.timeout(longest), 'The page does not answer. It may be showing a message that has to be closed first.')]
        : []),
    ])
  } finally {
    stop.abort()
  }
}
