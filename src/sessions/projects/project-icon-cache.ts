import { runtimeFetch } from '../../runtime/request'

/** `cacheKey` tells one picture from all others: a new version of an icon has another one. */
export type ProjectIconRequest = { cacheKey: string; projectId: string; query: Record<string, string> }

const keptIcons = 200

/** Object URLs, the oldest first. */
const icons = new Map<string, string>()
const loads = new Map<string, Promise<string | null>>()

export function getLoadedProjectIcon(cacheKey: string): string | null {
  return icons.get(cacheKey) ?? null
}

/** The icon as an object URL; null when it can't be had. Then the next call asks again. */
export function loadProjectIcon({ cacheKey, projectId, query }: ProjectIconRequest): Promise<string | null> {
  const loaded = icons.get(cacheKey)
  if (loaded) return Promise.resolve(loaded)
  const running = loads.get(cacheKey)
  if (running) return running
  const load = fetchIcon(projectId, query)
    .catch(() => null)
    .then((url) => {
      loads.delete(cacheKey)
      if (url) keepIcon(cacheKey, url)
      return url
    })
  loads.set(cacheKey, load)
  return load
}

async function fetchIcon(projectId: string, query: Record<string, string>): Promise<string | null> {
  const address = `/api/projects/${encodeURIComponent(projectId)}/icon`
  const response = await runtimeFetch(address, { query, headers: { Accept: 'image/*' } })
  return response.ok ? URL.createObjectURL(await response.blob()) : null
}

function keepIcon(cacheKey: string, url: string): void {
  icons.set(cacheKey, url)
  for (const [oldest, oldestUrl] of icons) {
    if (icons.size <= keptIcons) return
    icons.delete(oldest)
    URL.revokeObjectURL(oldestUrl)
  }
}
