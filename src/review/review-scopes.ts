import type { DiffScope } from '../shell/context-panel/context-panel-tabs'

/** In the order of the menu. Tabs may name others; those show the working tree. */
export const reviewScopes = ['working', 'staged', 'turn', 'branch', 'commit', 'pr'] as const satisfies readonly DiffScope[]
export type ReviewScope = (typeof reviewScopes)[number]

/** How many files each scope has; undefined while they are being counted, null while nobody counts them. A scope without an entry can't be shown. */
export type ReviewCounts = Partial<Record<ReviewScope, number | null | undefined>>

export function readReviewScope(scope: DiffScope | null): ReviewScope {
  return reviewScopes.find((known) => known === scope) ?? 'working'
}
