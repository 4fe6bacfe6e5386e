/** A page that crashes is loaded again, but not for ever. */
const delays = [500, 2_000, 5_000]
const forgottenAfter = 5 * 60_000

/** In milliseconds until it is loaded again, `crashes` being the times of the last ones. Null: enough. */
export function nextReloadDelay(crashes: readonly number[], now: number): number | null {
  return delays[crashes.filter((at) => now - at < forgottenAfter).length] ?? null
}
