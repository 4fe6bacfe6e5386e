import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { FileSearchHit } from '../../runtime/opencode/file-system'
import { onGitRefreshHint } from '../../sync/events/git-refresh'

type FileSearch = { directory: string; limit: number; type: 'file' | 'directory' }

/** In milliseconds. */
const freshTime = 30_000
const mostKept = 40

const searches = new Map<string, { beganAt: number; answer: Promise<FileSearchHit[]> }>()

/** Finds files or folders by their names. Whoever takes back a letter, or looks for the same elsewhere, gets the answer that is there. */
export function findFiles(query: string, search: FileSearch): Promise<FileSearchHit[]> {
  const key = JSON.stringify([getRuntimeKey(), search.directory, query.trim().toLowerCase(), search.limit, search.type])
  const known = searches.get(key)
  if (known && Date.now() - known.beganAt < freshTime) return known.answer
  const own = { beganAt: Date.now(), answer: opencodeClient.searchFiles(query, search) }
  own.answer.catch(() => searches.get(key) === own && searches.delete(key))
  searches.delete(key)
  searches.set(key, own)
  for (const oldest of [...searches.keys()].slice(0, -mostKept)) searches.delete(oldest)
  return own.answer
}

// An agent may have made files.
onGitRefreshHint(() => searches.clear())
