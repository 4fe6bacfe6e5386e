/*
 * Answers one page of session records: the query is read into filters, the matching records are
 * sorted, and a window is cut out of them. Nothing is kept between requests, since a cursor holds
 * both the filters and the place to go on from. With a cursor the other parameters are ignored,
 * except the limit, which is read anew for each page.
 */
import type { SessionInfo, SessionsResponse } from '@opencode/client'
import { z } from 'zod'
import { ApiError } from '../http/errors'

const defaultLimit = 50
const largestLimit = 500

const filters = z.object({
  order: z.enum(['asc', 'desc']).default('desc'),
  search: z.string().optional(),
  /** "null": only sessions that no other one started. */
  parentID: z.string().optional(),
  directory: z.string().optional(),
  project: z.string().optional(),
  subpath: z.string().optional(),
})
const cursorContent = filters.extend({
  anchor: z.object({ id: z.string(), time: z.number(), direction: z.enum(['previous', 'next']) }),
})
type Filters = z.infer<typeof filters>
type Anchor = z.infer<typeof cursorContent>['anchor']

/**
 * One page of the sessions, ordered by the time they were made: that never changes, so nobody who reads page after page
 * misses one. A cursor carries the filters of its first page.
 */
export function listSessions(records: SessionInfo[], query: URLSearchParams): SessionsResponse {
  const limit = readLimit(query.get('limit'))
  const { anchor, ...wanted } = readQuery(query)
  const direction = wanted.order === 'asc' ? 1 : -1
  // The filter makes a new array, so sorting leaves the caller's records in their order.
  const fitting = records.filter((record) => fits(record, wanted)).sort((a, b) => direction * compare(placeOf(a), placeOf(b)))

  const [start, end] = findPage(fitting, anchor, direction, limit)
  const data = fitting.slice(start, end)
  const cursorTo = (record: SessionInfo | undefined, towards: Anchor['direction']) =>
    record && Buffer.from(JSON.stringify({ ...wanted, anchor: { ...placeOf(record), direction: towards } })).toString('base64url')
  return {
    data,
    cursor: {
      previous: start > 0 ? cursorTo(data[0], 'previous') : undefined,
      next: end < fitting.length ? cursorTo(data.at(-1), 'next') : undefined,
    },
  }
}

/**
 * Answers a half-open range; on a forward page its end may lie past the list, and slice cuts it
 * off. With times 5, 4, 3, 2, 1, newest first, and limit 2, the first page is [0, 2]; its next
 * anchor is 4, which gives [2, 4]. Going back from there the anchor is 3, which gives [0, 2]
 * again.
 */
function findPage(fitting: SessionInfo[], anchor: Anchor | undefined, direction: number, limit: number): [number, number] {
  if (!anchor) return [0, limit]
  // Above 0 when the record comes after the anchor in the chosen order. Places are compared, not
  // indexes, so paging goes on even when the anchor's session has been deleted.
  const isBehind = (record: SessionInfo) => direction * compare(placeOf(record), anchor)
  if (anchor.direction === 'next') {
    const start = fitting.findIndex((record) => isBehind(record) > 0)
    return start < 0 ? [fitting.length, fitting.length] : [start, start + limit]
  }
  const end = fitting.findLastIndex((record) => isBehind(record) < 0) + 1
  return [Math.max(0, end - limit), end]
}

type Place = { id: string; time: number }

function placeOf(record: SessionInfo): Place {
  return { id: record.id, time: record.time.created }
}

/**
 * Sorts ascending by time; at equal times the greater id counts as older. The tie-break gives
 * every record a definite place, without which a page border between equal times could repeat or
 * skip one.
 */
function compare(a: Place, b: Place): number {
  // Session ids sort the newest first.
  return a.time - b.time || (a.id < b.id ? 1 : a.id > b.id ? -1 : 0)
}

function fits(record: SessionInfo, wanted: Filters): boolean {
  if (wanted.parentID !== undefined && (record.parentID ?? 'null') !== wanted.parentID) return false
  if (wanted.directory !== undefined && record.location.directory !== wanted.directory) return false
  if (wanted.project !== undefined && record.projectID !== wanted.project) return false
  if (wanted.subpath !== undefined && (record.subpath ?? '') !== wanted.subpath) return false
  return !wanted.search || (record.title ?? '').toLowerCase().includes(wanted.search.toLowerCase())
}

function readLimit(text: string | null): number {
  if (text === null) return defaultLimit
  const limit = Number(text)
  // 700 becomes 500, while "0", "2.5" and an empty value are refused.
  if (Number.isInteger(limit) && limit > 0) return Math.min(limit, largestLimit)
  throw new ApiError('InvalidRequestError', '"limit" has to be a whole number above 0', { field: 'limit' })
}

function readQuery(query: URLSearchParams): Filters & { anchor?: Anchor } {
  const cursor = query.get('cursor')
  if (cursor !== null) {
    try {
      return cursorContent.parse(JSON.parse(Buffer.from(cursor, 'base64url').toString()))
    } catch {
      throw new ApiError('InvalidCursorError', 'Invalid cursor')
    }
  }
  // Empty values count as not given, so "order=" falls back to "desc". The other filters are
  // optional strings, so only the order can fail here.
  const result = filters.safeParse(Object.fromEntries([...query].filter(([, value]) => value !== '')))
  if (!result.success) throw new ApiError('InvalidRequestError', '"order" is "asc" or "desc"', { field: 'order' })
  const { directory } = result.data
  // "/work/app/" becomes "/work/app", because fits compares directories exactly; a lone "/" stays.
  return { ...result.data, directory: directory && directory.length > 1 ? directory.replace(/[/\\]+$/, '') : directory }
}
