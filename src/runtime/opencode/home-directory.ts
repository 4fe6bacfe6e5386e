/*
 * Guesses the user's home folder from paths that happen to be known. `readSystemInfo` collects
 * them in order of preference: the server's location, then sessions, then the client's current
 * folder and two stored ones. The first that survives normalizing goes to `deriveHomeDirectory`,
 * which cuts it after the user's name where it can. A request that fails is logged and passed
 * over.
 */
import { normalizeCandidatePath } from '../../lib/paths'
import { getLocalStorage } from '../storage'

export type SystemInfo = { homeDirectory: string; username?: string }

type Sources = {
  getLocation(): Promise<{ directory: string; project?: { directory: string } }>
  listSessions(): Promise<{ directory: string }[]>
  getDirectory(): string | null
}

/** The user's home as the first folder that is known suggests it. Never fails; "/" when none is known. */
export async function readSystemInfo({ getLocation, listSessions, getDirectory }: Sources): Promise<SystemInfo> {
  const candidates: unknown[] = []
  try {
    const location = await getLocation()
    candidates.push(location.directory, location.project?.directory)
  } catch (error) {
    console.debug('Failed to load location info:', error)
  }
  // Sessions are listed just when the location gave no usable path.
  if (!candidates.some(normalizeCandidatePath)) {
    try {
      candidates.push(...(await listSessions()).map((session) => session.directory))
    } catch (error) {
      console.debug('Failed to inspect sessions for system info:', error)
    }
  }
  const storage = getLocalStorage()
  candidates.push(getDirectory(), storage.getItem('lastDirectory'), storage.getItem('homeDirectory'))
  const first = candidates.map(normalizeCandidatePath).find(Boolean)
  return first ? deriveHomeDirectory(first) : { homeDirectory: '/' }
}

/** The home folder that a path lies in, by where systems keep them. Any other path counts as home itself. */
export function deriveHomeDirectory(path: string): SystemInfo {
  const drive = /^[a-z]:(?=\/|$)/i.exec(path)?.[0]
  const segments = path
    .slice(drive?.length ?? 0)
    .split('/')
    .filter(Boolean)
  const [first, second] = segments
  // On a drive the first two folders count, whatever their names: `C:/data/x/y` gives `C:/data/x`
  // and the user `x`. For a bare `C:` the empty string supplies the slash of `C:/`.
  if (drive) return withUser([drive, first ?? '', ...(second ? [second] : [])].join('/'), second ?? first)
  if (second && (first === 'Users' || first === 'home')) {
    return withUser(`${path.startsWith('/') ? '/' : ''}${first}/${second}`, second)
  }
  // `/home` alone ends here too and gives the user name `home`; `/` has no segments and gives no
  // user.
  return withUser(`/${segments.join('/')}`, segments.at(-1))
}

function withUser(homeDirectory: string, username: string | undefined): SystemInfo {
  return username ? { homeDirectory, username } : { homeDirectory }
}
