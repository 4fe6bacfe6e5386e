import { isSameRuntimeEndpoint, onRuntimeEndpointChanged, type RuntimeSwitchNotice } from './endpoint'

/** What happens when the window moves to another server, in this order. */
const resetOrder = [
  /** Notes what is shown and at work, while all stores still have it. */
  'put-aside',
  /** What the others go by: the live copy of OpenCode's data, the settings, the home folder, the turns of a start. */
  'first',
  /** OpenCode's client points to the new server before a store can load again. */
  'client',
  /** Counts as connecting before the application's start-up retries look at it. */
  'config',
  /** Whatever else belongs to a server. None of these may count on another one: they run as their modules came. */
  'caches',
  /** Brings back the session that the window last showed there, after all stores that it reads are emptied. */
  'restore',
  /** Looks at what is on screen, which must be the new server's by then. */
  'restored',
  /** Runs in a microtask after all others, and alone may start requests. */
  'afterwards',
] as const

type ResetPlace = (typeof resetOrder)[number]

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
