import { z } from 'zod'
import type { ReferencePage, RepositoryReference } from '../../../src/contract/trackers'
import { parseJson } from '../../../src/lib/parse-json'

// A fork and what it was forked from have a list each, which are one to the reader. Each page is put together from the next items of
// both, and its cursor says how far either was read.

export const pageSize = 30

// ---- where a list goes on that is sorted by the last change

const placeSchema = z.object({
  /** No later than this, which may be the time of several. */
  until: z.string(),
  /** Those of them that have been read. */
  known: z.array(z.string()),
})
type ReadPlace = z.output<typeof placeSchema>

export function readPlace(text: string | undefined): ReadPlace | null {
  return placeSchema.safeParse(parseJson(Buffer.from(text ?? '', 'base64url').toString())).data ?? null
}

/** A host may keep times more exactly than it tells them. */
const roundedBy = 1

/** After the last of these items. `before`: where they began. Null: they can't be told apart by their time. */
export function describePlace<Item extends { updatedAt: string | null }>(
  items: readonly Item[],
  keyOf: (item: Item) => string,
  before: ReadPlace | null,
): string | null {
  const last = items.at(-1)?.updatedAt
  if (!last) return null
  const until = new Date(Date.parse(last) + (last.includes('.') ? roundedBy : 0)).toISOString().replace('.000Z', 'Z')
  const near = items.filter(({ updatedAt }) => updatedAt !== null && Date.parse(updatedAt) <= Date.parse(until)).map(keyOf)
  const known = [...new Set([...(before && before.until <= until ? before.known : []), ...near])]
  return Buffer.from(JSON.stringify({ until, known } satisfies ReadPlace)).toString('base64url')
}

// ---- two lists in one

/** Null: read to its end. Empty: not begun. */
type Place = string | null

export function readPlaces(cursor: string | undefined): [own: Place, upstream: Place] {
  if (!cursor) return ['', '']
  try {
    return z.tuple([z.string().nullable(), z.string().nullable()]).parse(JSON.parse(Buffer.from(cursor, 'base64url').toString()))
  } catch {
    return ['', '']
  }
}

/** `place`: where the list goes on after this item. */
export type Part = { items: { item: RepositoryReference; place: string }[]; hasMore: boolean }

/** The newest change first. `places`: where the two parts began; a part that was not read is undefined. */
export function mergeParts(places: readonly [Place, Place], parts: readonly (Part | undefined)[]): ReferencePage {
  const taken = parts.map(() => 0)
  const shown: RepositoryReference[] = []
  while (shown.length < pageSize) {
    // What comes next in this one is not known, and may be newer than all of the other.
    if (parts.some((part, side) => part?.hasMore && taken[side] === part.items.length)) break
    const heads = parts.map((part, side) => part?.items[taken[side]!]?.item)
    const newest = heads.reduce(
      (best, head, side) => (head && (best < 0 || (head.updatedAt ?? '') > (heads[best]!.updatedAt ?? '')) ? side : best),
      -1,
    )
    if (newest < 0) break
    shown.push(heads[newest]!)
    taken[newest]! += 1
  }
  const next = parts.map((part, side): Place => {
    if (!part || (!part.hasMore && taken[side] === part.items.length)) return null
    return part.items[taken[side]! - 1]?.place ?? places[side]!
  })
  return { items: shown, cursor: next.some((place) => place !== null) ? Buffer.from(JSON.stringify(next)).toString('base64url') : null }
}
