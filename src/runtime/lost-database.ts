import { pause } from '../lib/pause'

// iPhones end the databases of pages that were in the background for a while. Such a page gets no connection any more until it is
// loaded anew, but a new frame in it does.

/** In milliseconds: the browser needs a moment to start its databases again. */
const pauses = [0, 200, 1000]

/** What a full or broken disk says sounds alike. */
let framesLeft = 12

let reconnecting: Promise<void> | undefined

const isConnectionLost = (error: unknown) => ['InvalidStateError', 'UnknownError'].includes((error as DOMException).name)

/** Does what has failed because of `error`, once there is a connection again. */
export async function attemptAnew<Result>(
  error: unknown,
  goOnWith: (factory: IDBFactory) => void,
  attempt: () => Promise<Result>,
): Promise<Result> {
  let reason = error
  for (const delay of pauses) {
    if (!isConnectionLost(reason) || framesLeft === 0) break
    reconnecting ??= reconnect(delay, goOnWith)
    await reconnecting
    try {
      return await attempt()
    } catch (next) {
      reason = next
    }
  }
  throw reason
}

async function reconnect(delay: number, goOnWith: (factory: IDBFactory) => void): Promise<void> {
  await pause(delay)
  framesLeft -= 1
  const frame = document.createElement('iframe')
  frame.hidden = true
  document.body.append(frame)
  goOnWith(frame.contentWindow!.indexedDB)
  reconnecting = undefined
}
