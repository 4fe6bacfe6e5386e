import type { HostRepository } from '../../../src/contract/source-control'
import type { TrackerAction } from '../../../src/contract/tracker-actions'
import type {
  ItemState,
  PullChecks,
  PullStatus,
  ReferencePage,
  ReferenceQuery,
  RepositoryFacts,
  Reviewer,
  TrackedItem,
  TrackerDetail,
  TrackerLabel,
} from '../../../src/contract/trackers'

export type ItemKind = 'issue' | 'pull'
export type NumberedItem = HostRepository & Pick<TrackedItem, 'kind' | 'number'>

/** A pull request of a branch. `endedAt`: when it was merged or closed, in milliseconds. */
export type BranchPullFound = { branch: string; pull: PullStatus; endedAt: number | null }

export type ActOutcome = { number: number; url?: string; notice?: string }

/** What one account can do at its host. GitHub and GitLab answer alike. */
export type Hosting = {
  readReferences(repository: HostRepository, query: ReferenceQuery): Promise<ReferencePage>
  readDetail(item: NumberedItem): Promise<TrackerDetail>
  readDiff(item: NumberedItem): Promise<string>
  /** A text as it is at a commit. */
  readFile(repository: HostRepository, file: { path: string; ref: string }): Promise<string>
  readChecks(item: NumberedItem): Promise<PullChecks>
  readFacts(repository: HostRepository): Promise<RepositoryFacts>
  /** These three: with words in `query` only what fits to them, as a list of all may end before it. */
  listBranches(repository: HostRepository, query: string): Promise<string[]>
  listLabels(repository: HostRepository, query: string): Promise<TrackerLabel[]>
  /** Without words all of them, as far as a list goes. */
  listReviewers(repository: HostRepository, query: string): Promise<Reviewer[]>
  /** In few requests, however many there are. What isn't there is null. */
  readStates(items: readonly NumberedItem[]): Promise<(ItemState | null)[]>
  /** All that come from these branches of this very repository, also those to the one that it was forked from. */
  findPulls(repository: HostRepository, branches: readonly string[]): Promise<BranchPullFound[]>
  act(repository: HostRepository, action: TrackerAction): Promise<ActOutcome>
  /** Whether this was done since then: the answer to an earlier try was lost. Null: it was not. */
  findDone(repository: HostRepository, action: TrackerAction, since: number): Promise<ActOutcome | null>
}
