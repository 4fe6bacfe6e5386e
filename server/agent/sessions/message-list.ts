/*
 * Cuts a session's messages into pages, with cursors that hold a position in the list. All
 * reckoning is done with the oldest message first; for `desc` the finished page is turned round
 * and its two cursors change places. A cursor carries its own order, so the `order` of the query
 * counts only for the first page.
 */
import type { SessionMessageInfo } from '@opencode/client'
import { ApiError } from '../http/errors'
import { messageOfInboxItem } from './project-event'
import type { SessionState } from './session-state'

const defaultLimit = 100

/** Towards the older or the newer messages from a position, which is not part of the page. Positions only ever end early. */
type Place = { order: 'asc' | 'desc'; towards: 'older' | 'newer'; position: number }

/** One page of a session's messages. What still waits in its inbox comes last, so that no prompt is missing. */
export function listMessages(
  state: SessionState,
  query: { limit?: number; order?: string; cursor?: string },
): { data: SessionMessageInfo[]; cursor: { previous?: string; next?: string } } {
  const all = allMessages(state)
  const { order, towards, position } = query.cursor ? readCursor(query.cursor) : firstPlace(query.order, all.length)
  const limit = query.limit ?? defaultLimit
  // With 250 messages and a limit of 100, the first page towards the older ones starts from 250
  // and holds 150 to 249. Its cursor says 150, and the next page holds 50 to 149.
  const start = towards === 'older' ? Math.max(0, position - limit) : position + 1
  // The list may have become shorter since the cursor was written, for instance by a revert, so
  // the end is held within it.
  const end = towards === 'older' ? Math.min(position, all.length) : Math.min(all.length, position + 1 + limit)

  const page = all.slice(start, end)
  const older = start > 0 ? writeCursor({ order, towards: 'older', position: start }) : undefined
  // A page towards the newer ones begins one after its position, so the last entry shown is handed
  // on, not the one behind it.
  const newer = end < all.length ? writeCursor({ order, towards: 'newer', position: end - 1 }) : undefined
  if (order === 'asc') return { data: page, cursor: { previous: older, next: newer } }
  // `reverse` works in place, which is fine here: `slice` has made a new array, and the state
  // keeps its order.
  return { data: page.reverse(), cursor: { previous: newer, next: older } }
}

export function allMessages(state: SessionState): SessionMessageInfo[] {
  // Items that do not turn into a message give null and drop out. The others carry the time at
  // which they were enqueued.
  const waiting = state.inbox.flatMap((item) => messageOfInboxItem(item, item.time.created) ?? [])
  return [...state.messages, ...waiting]
}

function firstPlace(order: string | undefined, count: number): Place {
  // One before the first entry, so that the page begins at 0.
  if (order === 'asc') return { order, towards: 'newer', position: -1 }
  if (order === undefined || order === 'desc') return { order: 'desc', towards: 'older', position: count }
  throw new ApiError('InvalidRequestError', '"order" is "asc" or "desc"', { field: 'order' })
}

function writeCursor({ order, towards, position }: Place): string {
  return Buffer.from(`${order}.${towards}.${position}`).toString('base64url')
}

function readCursor(cursor: string): Place {
  // The cursor comes back from outside, so its form is checked in full before its parts are used.
  const match = /^(asc|desc)\.(older|newer)\.(\d{1,9})$/.exec(Buffer.from(cursor, 'base64url').toString())
  if (!match) throw new ApiError('InvalidCursorError', 'Invalid cursor')
  return { order: match[1] as Place['order'], towards: match[2] as Place['towards'], position: Number(match[3]) }
}
