import { isVSCodeWebView } from '../../runtime/platform'
import type { OpencodeClient } from '../../runtime/opencode/client'
import type { MessageWithParts } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isMobileSurface } from '../../runtime/surface'
import type { HistoryTarget } from './message-history'
import { retryTransient } from '../retry'
import { startSessionLoadTrace } from './session-load-trace'

export type MessageClient = Pick<OpencodeClient, 'getSessionMessages'>

/** The newest messages of a session, or a page of older ones, oldest first. */
export type MessageWindow = {
  records: MessageWithParts[]
  /** Leads to the next older page. */
  cursor?: string
  /** The oldest message is among them. */
  complete: boolean
}

const largestPage = 200
const olderPageSize = 100
/** User messages that a full window should hold, so that it shows some whole turns. */
const fullWindowTurns = 10
const headroom = 1.2
const noProgress = 'Session history pagination made no progress'

/** Devices with little memory hold less. */
export function isSmallHost(): boolean {
  return isMobileSurface() || isVSCodeWebView()
}

export function firstPageSize(): number {
  return isSmallHost() ? 50 : 100
}

function windowBudget(): number {
  return isSmallHost() ? 200 : 300
}

type PageRequest = { limit: number; cursor?: string; caller?: 'initial-page' | 'older' | 'refresh' }

async function fetchPage(
  client: MessageClient,
  { directory, sessionID }: HistoryTarget,
  { limit, cursor, caller = 'initial-page' }: PageRequest,
): Promise<MessageWindow> {
  const runtime = captureRuntime()
  const requestLimit = Math.min(Math.max(limit, 1), largestPage)
  const endTrace = startSessionLoadTrace({
    operation: 'session-messages.page',
    caller,
    requestLimit,
    cursorPresent: cursor !== undefined,
  })
  let attempts = 0
  try {
    const page = await retryTransient(() => {
      runtime.assertCurrent()
      attempts += 1
      return client.getSessionMessages(sessionID, { limit: requestLimit, cursor, partShells: true }, directory)
    })
    endTrace('complete', { retryCount: attempts - 1, recordCount: page.items.length })
    return { records: page.items, cursor: page.cursor.next, complete: page.cursor.next === undefined }
  } catch (error) {
    endTrace('error', { retryCount: attempts - 1 })
    throw error
  }
}

function joinWindows(older: MessageWindow, newer: MessageWindow): MessageWindow {
  return { ...older, records: [...older.records, ...newer.records] }
}

function countUserMessages({ records }: MessageWindow): number {
  return records.filter(({ info }) => info.role === 'user').length
}

/** What is read, and for whom: nothing more is asked for once nobody wants to know. */
export type Reading = { client: MessageClient; target: HistoryTarget; isCurrent(): boolean }

type Extension = {
  /** How many user messages the window should hold. */
  turns: number
  isEnough(window: MessageWindow): boolean
}

/**
 * Adds older pages until the window is enough or its budget is used up; one without any message of the user goes on
 * regardless. Null when the load was overtaken.
 */
async function extendWindow(
  { client, target, isCurrent }: Reading,
  window: MessageWindow,
  { turns, isEnough }: Extension,
): Promise<MessageWindow | null> {
  const usedCursors = new Set<string>()
  while (!window.complete && !isEnough(window)) {
    const { cursor, records } = window
    const room = windowBudget() - records.length
    const userMessages = countUserMessages(window)
    if ((userMessages > 0 && room <= 0) || !cursor || usedCursors.has(cursor)) break
    usedCursors.add(cursor)

    const needed = Math.ceil((records.length * turns * headroom) / userMessages) - records.length
    const limit = userMessages > 0 ? Math.min(Math.max(needed, 1), room) : largestPage
    const older = await fetchPage(client, target, { limit, cursor })
    if (!isCurrent()) return null
    if (older.records.length === 0 && !older.complete) break
    window = joinWindows(older, window)
  }
  return window
}

/** The newest messages. `isColdOpen`: so many that some whole turns show. Null when the load was overtaken. */
export async function readNewest(reading: Reading, limit: number, isColdOpen: boolean): Promise<MessageWindow | null> {
  const page = await fetchPage(reading.client, reading.target, { limit })
  const turns = isColdOpen ? fullWindowTurns : 1
  return reading.isCurrent() ? extendWindow(reading, page, { turns, isEnough: (window) => countUserMessages(window) >= turns }) : null
}

/**
 * The newest messages, back to one that is held; `isConnected` tells whether one was found. Without anything to connect
 * to one page is enough.
 */
export async function readTail(
  reading: Reading,
  limit: number,
  held: ReadonlySet<string | null> | null,
): Promise<{ window: MessageWindow; isConnected: boolean } | null> {
  const page = await fetchPage(reading.client, reading.target, { limit, caller: 'refresh' })
  if (!reading.isCurrent()) return null
  if (!held) return { window: page, isConnected: true }
  const isConnected = ({ complete, records }: MessageWindow) => complete || records.some(({ info }) => held.has(info.id))
  const isEnough = (window: MessageWindow) => isConnected(window) || countUserMessages(window) >= fullWindowTurns
  const window = await extendWindow(reading, page, { turns: fullWindowTurns, isEnough })
  return window && { window, isConnected: isConnected(window) }
}

/** The messages before a cursor. `wholeTurn`: back to a message of the user, where that is near. */
export async function readOlder(reading: Reading, cursor: string, wholeTurn: boolean): Promise<MessageWindow | null> {
  const fetchOlder = (from: string) => fetchPage(reading.client, reading.target, { limit: olderPageSize, cursor: from, caller: 'older' })
  let window = await fetchOlder(cursor)
  const usedCursors = new Set([cursor])
  for (let extraPages = 0; wholeTurn && beginsWithinTurn(window, extraPages); extraPages++) {
    if (!reading.isCurrent()) return null
    if (!window.cursor || usedCursors.has(window.cursor)) throw new Error(noProgress)
    usedCursors.add(window.cursor)
    const older = await fetchOlder(window.cursor)
    if (older.records.length === 0 && !older.complete) throw new Error(noProgress)
    window = joinWindows(older, window)
  }
  return window
}

function beginsWithinTurn(window: MessageWindow, extraPages: number): boolean {
  const first = window.records[0]?.info
  if (window.complete || !first || first.role === 'user') return false
  return extraPages < 2 || countUserMessages(window) === 0
}
