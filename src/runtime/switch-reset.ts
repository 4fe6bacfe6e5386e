import {
  isSameRuntimeEndpoint,
  onRuntimeEndpointChanged,
  type RuntimeSwitchNotice,
} from './endpoint'

/**
 * What is emptied or restored when the window moves to another server, in this order. It carries three promises:
 * the open session is put aside before any store it reads is emptied, and brought back after all are; OpenCode's
 * client points to the new server before a store can load again; the configuration counts as connecting before the
 * application's start-up retries look at it.
 */
const resetOrder = [
  'session-ui-put-aside',
  'auto-reviews',
  'first-caches',
  'terminals',
  'opencode-client',
  'config',
  'projects',
  'project-context',
  'global-sessions',
  'spaces',
  'deleted-spaces',
  'space-caches',
  'multi-runs',
  'sidebar-selection',
  'commands',
  'agents',
  'middle-caches',
  'permissions',
  'message-queues',
  'file-search',
  'git',
  'git-refreshes',
  'git-identities',
  'source-control-accounts',
  'repository-bindings',
  'change-request-context',
  'pull-request-status',
  'walkthrough',
  'session-folders',
  'files-view-tabs',
  'guests',
  'guest-connections',
  'linear-status',
  'quota',
  'mcp-status',
  'skills',
  'agent-memory',
  'session-ui-restore',
  'worktree-discovery',
  'open-guest-page',
  'last-caches',
  /** Runs in a microtask after all others, and alone may start requests. */
  'afterwards',
] as const

export type ResetPlace = (typeof resetOrder)[number]

/** Synchronous, harmless when repeated, and without requests. `runtimeKey` names the new server. */
export type RuntimeReset = (notice: RuntimeSwitchNotice) => void

const resets = new Map<ResetPlace, RuntimeReset[]>()

/** Each store enters its own reset. Several at one place run in the order in which they came. */
export function registerRuntimeReset(place: ResetPlace, reset: RuntimeReset): void {
  resets.set(place, [...(resets.get(place) ?? []), reset])
}

function run(place: ResetPlace, notice: RuntimeSwitchNotice): void {
  for (const reset of resets.get(place) ?? []) {
    try {
      reset(notice)
    } catch (error) {
      // One store that fails must not leave the others with the old server's data.
      console.error(`Failed to reset ${place} for the new server:`, error)
    }
  }
}

export function resetStoresForRuntimeSwitch(notice: RuntimeSwitchNotice): void {
  for (const place of resetOrder) {
    if (place === 'auto-reviews' && !notice.previousRuntimeKey) continue
    if (place === 'afterwards') queueMicrotask(() => run(place, notice))
    else run(place, notice)
  }
}

/** Resets the stores whenever the window moves to another server. A mere repetition is the application root's to handle. */
export function installRuntimeSwitchReset(): () => void {
  return onRuntimeEndpointChanged((notice) => {
    if (!isSameRuntimeEndpoint(notice)) resetStoresForRuntimeSwitch(notice)
  })
}
