import { opencodeClient } from '../../runtime/opencode/client'
import type { ViewedTurn } from './report-viewed-turn'

/** In milliseconds. Whoever has done nothing for longer may have left the window open and gone. */
const longestStillness = 15_000

let lastSignOfLife = Date.now()
/** By session, what is to be told of its newest turn once somebody is there. */
const unattended = new Map<string, () => void>()

/** A window keeps the focus when its user goes. What ends there then is still news to whoever looks at the phone. */
export function reportOnceAttended({ directory, session: sessionID, time }: ViewedTurn): void {
  const client = opencodeClient.clientFor(directory)
  // Whoever does not hear of it only shows a mark too many.
  const report = () => void client.session.view({ sessionID, idle: Math.trunc(time) }).catch(() => {})
  if (Date.now() - lastSignOfLife < longestStillness) report()
  else unattended.set(sessionID, report)
}

function noteSignOfLife(): void {
  lastSignOfLife = Date.now()
  for (const report of unattended.values()) report()
  unattended.clear()
}

for (const type of ['pointermove', 'pointerdown', 'keydown', 'wheel']) {
  globalThis.window?.addEventListener(type, noteSignOfLife, { capture: true, passive: true })
}
// Not that of an element: the program moves it by itself.
globalThis.window?.addEventListener('focus', noteSignOfLife)
