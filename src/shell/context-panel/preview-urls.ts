import { parseUrl } from '../../lib/parse-url'
import { isOwnHost, readTypedAddress } from '../../lib/typed-address'

// Addresses typed into the application's own browser, and pages of a development server that is not up yet.

/** A full http or https address; "about:blank" for anything else. */
export function normalizePreviewUrl(typed: string): string {
  const text = typed.trim()
  if (!text) return 'about:blank'
  const url = readTypedAddress(text)
  // Some browsers take words for a host, with their blanks as "%20".
  return url && ['http:', 'https:'].includes(url.protocol) && !url.hostname.includes('%') ? url.href : 'about:blank'
}

export function isLoopbackUrl(address: string): boolean {
  const url = parseUrl(address)
  return url !== null && isOwnHost(url.hostname)
}

/** Host and port, for display. */
export function previewUrlHost(address: string | null | undefined): string {
  if (!address || address === 'about:blank') return ''
  return parseUrl(address)?.host || address
}

// ---- loading a page again whose server is still starting

export type PreviewReloadRun = { url: string; startedAt: number; paused: boolean }
export type PreviewReloadDecision =
  | { next: 'stop' | 'pause'; run: PreviewReloadRun | null }
  | { next: 'retry'; delayMs: number; run: PreviewReloadRun }

export type PreviewReloadFacts = {
  run: PreviewReloadRun | null
  /** The page was brought back with the window and not asked for now. */
  restored: boolean
  /** The tab can be seen. */
  watched: boolean
  now: number
}

const connectionFailures = [-2, -7, -101, -102, -104, -109, -118, -324]
const longestRun = 40_000
const shortestDelay = 500
const longestDelay = 4_000

export function decidePreviewReload(
  failure: { code: number; url: string },
  { run, restored, watched, now }: PreviewReloadFacts,
): PreviewReloadDecision {
  if (restored || !connectionFailures.includes(failure.code) || !isLoopbackUrl(failure.url)) return { next: 'stop', run }
  const current = run?.url === failure.url ? run : { url: failure.url, startedAt: now, paused: false }
  const elapsed = now - current.startedAt
  if (!current.paused && elapsed > longestRun) return { next: 'stop', run: current }
  if (!watched) return { next: 'pause', run: { ...current, paused: true } }
  const delayMs = current.paused ? shortestDelay : Math.min(longestDelay, Math.max(shortestDelay, elapsed / 2))
  return { next: 'retry', delayMs, run: { ...current, paused: false } }
}
