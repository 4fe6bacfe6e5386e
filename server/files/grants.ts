import { randomBytes } from 'node:crypto'

const hour = 60 * 60_000

type GrantTable = {
  /** A new secret for this path, its links resolved. `ended`: when whoever asked for it may see nothing any more. */
  issue(place: string, ended?: AbortSignal): { grant: string; expiresAt: number }
  /** The path a secret was issued for, or null when it is unknown or has expired. */
  find(grant: string): string | null
}

export function createGrantTable(lifetime: number, now: () => number = Date.now): GrantTable {
  const grants = new Map<string, { place: string; expiresAt: number; ended?: AbortSignal }>()
  return {
    issue(place, ended) {
      for (const [grant, { expiresAt }] of grants) {
        if (expiresAt > now()) break
        grants.delete(grant)
      }
      const grant = randomBytes(24).toString('base64url')
      const expiresAt = now() + lifetime
      grants.set(grant, { place, expiresAt, ended })
      return { grant, expiresAt }
    },
    find(grant) {
      const found = grants.get(grant)
      return found && found.expiresAt > now() && !found.ended?.aborted ? found.place : null
    },
  }
}

/** Single files outside the workspace that may be read: pictures of an answer, files picked in a dialog. */
export const outsideFileGrants = createGrantTable(hour)

/** Folders whose files a preview frame may load. */
export const previewGrants = createGrantTable(12 * hour)

/** Folders of pages that run nothing, and load only what lies beside them. */
export const stillPreviewGrants = createGrantTable(12 * hour)
