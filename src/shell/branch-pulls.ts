import { useEffect } from 'react'
import { create } from 'zustand'
import type { BranchPlace, BranchPullStatus, PullStatus } from '../contract/trackers'
import type { TranslationKey } from '../i18n/translate'
import { normalizePath } from '../lib/paths'
import { openExternalLink } from '../ui/external-link'
import type { IconName } from '../ui/icons/icon'
import { useContextSurfaceViews } from './context-panel/context-surface-views'
import { useUIStore } from './ui-store'

// The pull requests of branches, wherever a branch shows. Views say which ones they show; the room that knows the hosts asks for them.

type Branch = { directory: string; branch: string }

export type KnownPull = {
  /** Null: the branch has none. */
  pull: PullStatus | null
  /** Whatever is done about the branch at its host is done there. */
  place: BranchPlace
  /** When the host said so, in milliseconds of the server's clock. */
  fetchedAt: number
}

export type BranchPulls = {
  /** By `branchKey`. */
  pulls: Readonly<Record<string, KnownPull>>
  /** Why nothing new is known of some. */
  problems: Readonly<Record<string, Exclude<BranchPullStatus, { state: 'known' }>>>
  /** What is on screen, also several times. */
  wanted: readonly Branch[]
}

export const useBranchPulls = create<BranchPulls>()(() => ({ pulls: {}, problems: {}, wanted: [] }))

export function branchKey({ directory, branch }: Branch): string {
  return `${normalizePath(directory)}\n${branch}`
}

/** Has somebody ask for it for as long as the view is there. */
export function useWantedBranchPull(directory: string | null, branch: string | null): void {
  useEffect(() => {
    if (!directory || !branch || branch === 'HEAD') return undefined
    const own = { directory: normalizePath(directory), branch }
    useBranchPulls.setState(({ wanted }) => ({ wanted: [...wanted, own] }))
    return () => useBranchPulls.setState(({ wanted }) => ({ wanted: wanted.filter((other) => other !== own) }))
  }, [directory, branch])
}

/** Undefined: nobody has looked yet. Null: the branch has none. */
export function useBranchPull(directory: string | null, branch: string | null): PullStatus | null | undefined {
  return useKnownPull(directory, branch)?.pull
}

/** The same with the place of the branch. */
export function useKnownPull(directory: string | null, branch: string | null): KnownPull | undefined {
  useWantedBranchPull(directory, branch)
  return useBranchPulls(({ pulls }) => (directory && branch ? pulls[branchKey({ directory, branch })] : undefined))
}

// ---- how it looks

/** "#12"; a merge request at GitLab is "!12". */
export function pullLabel({ provider, number }: Pick<PullStatus, 'provider' | 'number'>): string {
  return `${provider === 'gitlab' ? '!' : '#'}${number}`
}

type PullLook = { icon: IconName; color: string; labelKey: TranslationKey }

const looks = {
  merged: { icon: 'git-merge', color: 'text-pr-merged', labelKey: 'sessions.sidebar.group.pr.status.merged' },
  closed: { icon: 'git-close-pull-request', color: 'text-pr-closed', labelKey: 'sessions.sidebar.group.pr.status.closed' },
  draft: { icon: 'git-pr-draft', color: 'text-pr-draft', labelKey: 'sessions.sidebar.group.pr.status.draft' },
  conflicts: { icon: 'git-pull-request', color: 'text-pr-blocked', labelKey: 'sessions.sidebar.group.pr.status.mergeConflicts' },
  failing: { icon: 'git-pull-request', color: 'text-pr-blocked', labelKey: 'sessions.sidebar.group.pr.status.checksFailing' },
  running: { icon: 'git-pull-request', color: 'text-pr-blocked', labelKey: 'sessions.sidebar.group.pr.status.checksRunning' },
  blocked: { icon: 'git-pull-request', color: 'text-pr-blocked', labelKey: 'sessions.sidebar.group.pr.status.mergeBlocked' },
  ready: { icon: 'git-pull-request', color: 'text-pr-open', labelKey: 'sessions.sidebar.group.pr.status.readyToMerge' },
  open: { icon: 'git-pull-request', color: 'text-pr-open', labelKey: 'sessions.sidebar.group.pr.status.open' },
} as const satisfies Record<string, PullLook>

export function lookOfPull({
  state,
  draft,
  mergeableState,
  checks,
}: Pick<PullStatus, 'state' | 'draft' | 'mergeableState' | 'checks'>): PullLook {
  if (state !== 'open') return looks[state]
  if (draft) return looks.draft
  if (mergeableState === 'dirty') return looks.conflicts
  if (checks?.state === 'failure') return looks.failing
  if (checks?.state === 'pending') return looks.running
  if (mergeableState === 'blocked') return looks.blocked
  return mergeableState === 'clean' || checks?.state === 'success' ? looks.ready : looks.open
}

/** Shows a pull request in its panel; at its host where there is none. */
export function showPull(directory: string, { url }: Pick<PullStatus, 'url'>): void {
  const hasPanel = useContextSurfaceViews.getState().surfaces.pr !== undefined
  if (hasPanel) useUIStore.getState().showContextSurface(directory, 'pr')
  else void openExternalLink(url)
}
