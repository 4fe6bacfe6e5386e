import { z } from 'zod'

// Which turns ended while the user was not looking. Every window of a browser hears of the same ends, so that their lists can
// always be joined: a turn is known by its session and the time at which OpenCode says it ended, and who has seen it once
// has seen it.

export type TurnNotice = {
  directory: string
  session: string
  /** When the turn ended, by OpenCode's clock. */
  time: number
  viewed: boolean
  type: 'turn-complete' | 'error'
  error?: TurnError
}

export type TurnError = { name: string; message: string; responseBody: string | null }

type UnseenMaps = { unseenCount: Readonly<Record<string, number>>; unseenHasError: Readonly<Record<string, true>> }

/** By session id, and by folder. */
export type UnseenIndex = { session: UnseenMaps; project: UnseenMaps }

export function buildUnseenIndex(notices: readonly Pick<TurnNotice, 'viewed' | 'type' | 'session' | 'directory'>[]): UnseenIndex {
  const session = { unseenCount: {} as Record<string, number>, unseenHasError: {} as Record<string, true> }
  const project = { unseenCount: {} as Record<string, number>, unseenHasError: {} as Record<string, true> }
  for (const notice of notices) {
    if (notice.viewed) continue
    for (const [maps, key] of [
      [session, notice.session],
      [project, notice.directory],
    ] as const) {
      if (!key) continue
      maps.unseenCount[key] = (maps.unseenCount[key] ?? 0) + 1
      if (notice.type === 'error') maps.unseenHasError[key] = true
    }
  }
  return { session, project }
}

/** `since`: turns that ended earlier are no news, whether a notice of them is kept or not. */
export type NoticeBook = { since: number; notices: readonly TurnNotice[] }

const keptNotices = 500

/** The union of both, the oldest first. The very same book when the other one adds nothing. */
export function joinNotices(own: NoticeBook, other: NoticeBook): NoticeBook {
  const held = new Map(own.notices.map((notice) => [keyOf(notice), notice]))
  let changed = other.since > own.since
  for (const notice of other.notices) {
    const known = held.get(keyOf(notice))
    if (known ? known.viewed || !notice.viewed : notice.time <= own.since) continue
    held.set(keyOf(notice), known ? { ...known, viewed: true } : notice)
    changed = true
  }
  if (!changed) return own
  const notices = [...held.values()].sort((one, two) => one.time - two.time)
  const dropped = notices.slice(0, -keptNotices)
  const since = Math.max(own.since, other.since, dropped.at(-1)?.time ?? 0)
  return { since, notices: notices.slice(-keptNotices) }
}

function keyOf({ session, time }: TurnNotice): string {
  return `${session} ${time}`
}

// ---- in the browser's storage

const storedNotice = z.object({
  directory: z.string(),
  session: z.string(),
  time: z.number(),
  viewed: z.boolean(),
  type: z.enum(['turn-complete', 'error']),
})
const storedBook = z.object({
  since: z.number(),
  notices: z.array(z.unknown()).transform((notices) => notices.flatMap((notice) => storedNotice.safeParse(notice).data ?? [])),
})

export function parseNoticeBook(stored: unknown): NoticeBook | null {
  return storedBook.safeParse(stored).data ?? null
}

/** What a failed run told is not for the storage: it may quote whatever the agent was working on. */
export function toStoredNotices({ since, notices }: NoticeBook): NoticeBook {
  return { since, notices: notices.map(({ error: _error, ...notice }) => notice) }
}
