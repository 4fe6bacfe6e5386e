import { opencodeClient } from '../../runtime/opencode/client'
import { followStream } from '../events/event-followers'
import type { ViewedTurn } from './report-viewed-turn'

/** In milliseconds. Whoever has done nothing for longer may have left the window open and gone. */
const longestStillness = 15_000

let lastSignOfLife = Date.now()
/** By session, what is to be told of its newest turn once somebody is there. */
const unattended = new Map<string, () => void>()
/** What did not arrive: whoever wakes a computer is often there before its network. */
const unheard = new Set<() => void>()

/** A window keeps the focus when its user goes. What ends there then is still news to whoever looks at the phone. */
export function reportOnceAttended({ directory, session: sessionID, time }: ViewedTurn): void {
  const client = opencodeClient.clientFor(directory)
  const send = () => client.session.view({ sessionID, idle: Math.trunc(time) })
  // Once more at most: the session may be gone.
  const report = () => void send().catch(() => unheard.add(() => void send().catch(() => {})))
  // A phone is read without a touch, and goes dark by itself when nobody is there.
  const isAttended = globalThis.matchMedia?.('(pointer: coarse)').matches || Date.now() - lastSignOfLife < longestStillness
  if (isAttended) report()
  else unattended.set(sessionID, report)
}

function sendAll(reports: Map<string, () => void> | Set<() => void>): void {
  const waiting = [...reports.values()]
  reports.clear()
  for (const report of waiting) report()
}

function noteSignOfLife(): void {
  lastSignOfLife = Date.now()
  sendAll(unattended)
}

for (const type of ['pointermove', 'pointerdown', 'keydown', 'wheel']) {
  globalThis.window?.addEventListener(type, noteSignOfLife, { capture: true, passive: true })
}
// Not that of an element: the program moves it by itself.
globalThis.window?.addEventListener('focus', noteSignOfLife)
followStream(({ type }) => type === 'connected' && sendAll(unheard))
