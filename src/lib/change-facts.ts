import type { WalkthroughSource } from '../contract/walkthroughs'

/** What tells a change from others. A pull request stays the same one when more is pushed to it, as a branch does. */
export function factsOfChange(source: WalkthroughSource): unknown[] {
  return Object.entries(source).flatMap(([field, fact]) => (field === 'headSha' ? [] : [fact]))
}
