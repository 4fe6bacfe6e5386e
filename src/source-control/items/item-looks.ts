/*
 * Chooses the icon, colour and label key with which an issue or pull request is shown, and the
 * short form of its number. Issues are looked up in a fixed table by their state; pull requests go
 * on to `lookOfPull` and `pullLabel`. Checks have a table of their own, without label keys.
 */
import type { CiSummary, ItemState, PullDetail, RepositoryReference } from '../../contract/trackers'
import type { TranslationKey } from '../../i18n/translate'
import { lookOfPull, pullLabel } from '../../shell/branch-pulls'
import type { IconName } from '../../ui/icons/icon'

type ItemLook = { icon: IconName; color: string; labelKey: TranslationKey }

const issueLooks = {
  open: { icon: 'record-circle', color: 'text-pr-open', labelKey: 'references.picker.state.open' },
  completed: { icon: 'checkbox-circle', color: 'text-pr-merged', labelKey: 'references.picker.state.completed' },
  not_planned: { icon: 'close-circle', color: 'text-pr-closed', labelKey: 'references.picker.state.notPlanned' },
} as const satisfies Record<string, ItemLook>

type MergeFacts = Pick<PullDetail, 'mergeableState' | 'checks'>

/** `facts`: what lists don't tell. Without them an open pull request is just open. */
export function lookOfItem(item: RepositoryReference, facts: MergeFacts = { mergeableState: 'unknown', checks: null }): ItemLook {
  // The facts are spread last, so they win over fields of the same name in the item.
  return item.kind === 'issue' ? issueLooks[item.state] : lookOfPull({ ...item, ...facts })
}

/** For what is only known by how it stands. */
export function lookOfState(state: ItemState): ItemLook {
  return state.kind === 'issue' ? issueLooks[state.state] : lookOfPull(state)
}

/** "#12"; a merge request at GitLab is "!12". */
export function itemLabel({ kind, provider, number }: Pick<RepositoryReference, 'kind' | 'provider' | 'number'>): string {
  // An issue gets "#" at every provider; only for a pull request does the provider matter.
  return kind === 'issue' ? `#${number}` : pullLabel({ provider, number })
}

const checkLooks = {
  success: { icon: 'checkbox-circle', color: 'text-success' },
  failure: { icon: 'close-circle', color: 'text-error' },
  pending: { icon: 'time', color: 'text-warning' },
} as const satisfies Record<string, { icon: IconName; color: string }>

/** Null where there is nothing to tell. */
export function lookOfChecks(checks: CiSummary | null) {
  // A total of 0 gives null whatever the state says, so a "success" without a single check shows
  // no tick.
  return checks && checks.total > 0 && checks.state !== 'unknown' ? checkLooks[checks.state] : null
}
