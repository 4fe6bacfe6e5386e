import { type AppEvent, readAppEvent } from './app-events'

export type { AppEvent } from './app-events'

// The server's own notices come over the window's one connection, the message stream: browsers allow only six lasting
// HTTP connections to a server, over all tabs. Whoever must read anew after a break follows the stream itself.

const subscribers = new Set<(event: AppEvent) => void>()

/** Follows the server's own notices. Answers how to stop. */
export function subscribeAppEvents(listener: (event: AppEvent) => void): () => void {
  subscribers.add(listener)
  return () => void subscribers.delete(listener)
}

export function dispatchAppEvent(sent: unknown): void {
  const event = readAppEvent(sent)
  if (!event) return
  for (const subscriber of [...subscribers]) {
    try {
      subscriber(event)
    } catch (error) {
      console.error(`A subscriber of ${event.type} failed:`, error)
    }
  }
}
