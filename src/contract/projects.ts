import { z } from 'zod'

// The calls below /api/projects/{projectId}.

/**
 * The id under which windows and server speak of the project in this folder. The path must be normalised. Only letters,
 * digits, "-" and "_": it goes into addresses and file names as it is.
 */
export function projectIdForPath(path: string): string {
  const bytes = String.fromCharCode(...new TextEncoder().encode(path))
  return btoa(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/** Types that a user may choose as icon. */
export const projectIconTypes = ['image/png', 'image/jpeg', 'image/svg+xml'] as const
export type ProjectIconType = (typeof projectIconTypes)[number]

export const maxProjectIconBytes = 5 * 1024 * 1024

/** PUT .../icon: an image of one of the types above, as base64. */
export const projectIconRequest = z.object({ dataUrl: z.string() })

/** POST .../icon/discover: looks for an icon in the project. `force`: also when the user has chosen one. */
export const discoverProjectIconRequest = z.object({ force: z.boolean() })

/** What every change of an icon answers. `settings` is the whole settings record. */
export const projectIconAnswer = z.object({
  settings: z.record(z.string(), z.unknown()).optional(),
  /** The user's own icon was left alone. */
  skipped: z.boolean().optional(),
  /** Why no icon was found. */
  reason: z.string().optional(),
})
export type ProjectIconAnswer = z.output<typeof projectIconAnswer>
