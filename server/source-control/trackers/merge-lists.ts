import { z } from 'zod'
import type { ReferencePage, RepositoryReference } from '../../../src/contract/trackers'

// A fork and what it was forked from have a list each, which are one to the reader. Each page is put together from the next items of
// both, and its cursor says how far either was read.

export const pageSize = 30

/** For whoever may see a fork, but not what it was forked from. */
export function missingUpstream(name = 'the repository that this was forked from'): string {
  return `Those of ${name} are missing: your account may not read them.`
}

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
