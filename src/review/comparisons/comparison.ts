/** What is compared besides files, index and turns. */
export type Comparison =
  /** What the checked out branch has over another one, with all that isn't committed yet. */
  { kind: 'branch'; baseRef: string; headRef: string } | { kind: 'commit'; hash: string }

/** As people write it. */
export function formatBranchRefLabel(ref: string): string {
  return ref.replace(/^refs\/(heads|remotes)\//, '')
}
