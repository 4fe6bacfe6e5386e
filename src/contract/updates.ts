import { z } from 'zod'

/** What can't be read counts as not said. */
const text = z.string().optional().catch(undefined)

/** GET /api/morvalen/update-check. */
export const updateCheckSchema = z.object({
  available: z.boolean().catch(false),
  currentVersion: z.string().catch('unknown'),
  /** The newest there is. Missing: the server knows no place to ask. */
  version: text,
  /** Markdown; each version begins with a line such as "## [1.2.0] - 2026-01-31". */
  body: text,
  releaseUrl: text,
  downloadUrl: text,
  nextSuggestedCheckInSec: z.number().optional().catch(undefined),
  /** "desktop-app": it came with the desktop application. */
  packageManager: text,
  updateCommand: text,
  /** Why the server does not install it by itself. */
  installBlocked: z.enum(['service-manager', 'manual-install', 'desktop-host']).optional().catch(undefined),
})
export type UpdateCheckResult = z.output<typeof updateCheckSchema>

/** The same call with `updateStatus`: whether the server that answers is still the old one. */
export const updateStatusSchema = z.object({
  /** An update is being installed. */
  available: z.boolean(),
  currentVersion: text,
  /** Why the last update failed. */
  error: text,
  /** When this server started. Older ones don't tell. */
  startedAt: text,
})

/** POST /api/morvalen/update-install. */
export const updateInstallSchema = z.object({ updateOwner: z.string(), version: text, autoRestart: z.boolean().optional() })

/** Above 0 when the first is newer. A version before its release ("1.2.0-beta") is older than the release. */
export function compareVersions(one: string, other: string): number {
  const [[release = '', stage], [otherRelease = '', otherStage]] = [splitVersion(one), splitVersion(other)]
  const compare = (a: string, b: string) => a.localeCompare(b, 'en', { numeric: true })
  return compare(release, otherRelease) || (stage && otherStage ? compare(stage, otherStage) : Number(!stage) - Number(!otherStage))
}

function splitVersion(version: string): string[] {
  return version.replace(/^v|\+.*$/g, '').split(/-(.*)/)
}
