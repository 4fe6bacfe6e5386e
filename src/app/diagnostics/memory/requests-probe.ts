/*
 * Keeps a measurement on top of the request log. Counts are computed from the log when they are
 * read, while counts and ages are also sampled into arrays that hold the latest window. A reset
 * moves the baseline and empties the arrays; sampling does nothing until the probe is switched on.
 * Readers get copies through the snapshot.
 */
import { requestLog } from '../../../runtime/request-log'

// How many requests the window has open and how old they are, sampled once a second while somebody looks. In the console:
// __morvalenRequestsInFlight__.

/** Also the number of samples that are kept: one comes a second. */
export const windowSeconds = 120

/**
 * A function and not a constant, so that each reset gets new arrays.
 */
const measured = () => ({
  startedAt: Date.now(),
  peakAgeMs: 0,
  samples: [] as number[],
  p50Samples: [] as number[],
  p90Samples: [] as number[],
  p99Samples: [] as number[],
  maxSamples: [] as number[],
  sampleCount: 0,
  lastSampleAt: 0,
})

/** What was counted before the measurement began. Requests that are still open then belong to it. */
let startedBefore = 0

/**
 * The counts are getters without setters, so measured must not contain a key of theirs: the
 * Object.assign at a reset would throw.
 */
const probe = {
  enabled: false,
  ...measured(),
  get inFlight() {
    return requestLog.open.size
  },
  get peak() {
    return requestLog.peak
  },
  get totalStarted() {
    return requestLog.started - startedBefore
  },
  get totalSettled() {
    return requestLog.started - startedBefore - requestLog.open.size
  },
  get inFlightStarts() {
    return Array.from(requestLog.open, ({ since }) => since)
  },
}

export function setRequestsProbe(isOn: boolean): void {
  Object.assign(window, { __morvalenRequestsInFlight__: probe })
  probe.enabled = isOn
}

export function resetRequestsInFlight(): void {
  // With 10 started and 3 open the baseline is 7, so the totals begin at 3 started and 0 settled.
  startedBefore = requestLog.started - requestLog.open.size
  requestLog.peak = requestLog.open.size
  Object.assign(probe, measured())
}

function measureAges() {
  const now = Date.now()
  const ages = probe.inFlightStarts.map((start) => Math.max(0, now - start)).sort((one, other) => one - other)
  // Takes the nearest rank in the ascending list: of 10 ages, a share of 0.9 gives index 8.
  // Without ages the index is -1 and the result 0.
  const percentile = (share: number) => ages[Math.ceil(ages.length * share) - 1] ?? 0
  return { ageP50: percentile(0.5), ageP90: percentile(0.9), ageP99: percentile(0.99), ageMax: ages.at(-1) ?? 0 }
}

export function sampleRequestsInFlight(): void {
  if (!probe.enabled) return
  const { ageP50, ageP90, ageP99, ageMax } = measureAges()
  const added = [
    [probe.samples, probe.inFlight],
    [probe.p50Samples, ageP50],
    [probe.p90Samples, ageP90],
    [probe.p99Samples, ageP99],
    [probe.maxSamples, ageMax],
  ] as const
  for (const [samples, value] of added) {
    samples.push(value)
    // Drops the oldest beyond the window. While fewer are kept the count is negative, which splice
    // takes as 0.
    samples.splice(0, samples.length - windowSeconds)
  }
  // Outlives the samples: it goes down only with a reset.
  probe.peakAgeMs = Math.max(probe.peakAgeMs, ageMax)
  probe.sampleCount += 1
  probe.lastSampleAt = Date.now()
}

export function getRequestsInFlightSnapshot() {
  const { enabled, startedAt, inFlight, peak, totalStarted, totalSettled, peakAgeMs, sampleCount, lastSampleAt } = probe
  // The ages are measured at the call and not taken from the last sample. The arrays are copied
  // because sampling changes them in place.
  return {
    enabled,
    startedAt,
    inFlight,
    peak,
    totalStarted,
    totalSettled,
    peakAgeMs,
    sampleCount,
    lastSampleAt,
    windowSeconds,
    ...measureAges(),
    durationMs: Math.max(0, Date.now() - startedAt),
    samples: [...probe.samples],
    p50Samples: [...probe.p50Samples],
    p90Samples: [...probe.p90Samples],
    p99Samples: [...probe.p99Samples],
    maxSamples: [...probe.maxSamples],
  }
}
