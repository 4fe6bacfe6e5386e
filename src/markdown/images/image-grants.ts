/*
 * Asks the server where the images of a message lie and remembers the answer until the first of
 * its grants runs out. requestMarkdownImageGrants looks in the map of the current server first;
 * otherwise askServer posts the sources and builds a grant for each, and expiryOf decides how long
 * the whole set holds. The request used last stands at the end of its map, so the oldest are
 * dropped from the front.
 */
import { imageGrantAnswer } from '../../contract/image-grants'
import { runtimeFetch } from '../../runtime/request'
import { getRuntimeUrls, type RuntimeUrlBuilder } from '../../runtime/urls'

/** Where the image of a message lies, and what opens it when that is outside the workspace. Another `content` needs another address. */
export type MarkdownImageGrant =
  | { status: 'ready'; path: string; content?: string; outsideFileGrant?: string; expiresAt?: number }
  | { status: 'missing' }
  | { status: 'error' }

export type MarkdownImageGrants = ReadonlyMap<string, MarkdownImageGrant>

type GrantRequest = { sources: readonly string[]; directory: string; sessionId: string; messageId: string; signal?: AbortSignal }

/** The builder is a new object after a switch to another server, whose files are others. */
const grantsOfServers = new WeakMap<RuntimeUrlBuilder, Map<string, { grants: MarkdownImageGrants; expiresAt: number }>>()
const mostRequests = 200

/** A picture may still be on its way to the disk, so its absence is not believed for long. */
const incompleteFor = 5_000

export async function requestMarkdownImageGrants(request: GrantRequest): Promise<MarkdownImageGrants> {
  const { sources, directory, sessionId, messageId, signal } = request
  const urls = getRuntimeUrls()
  const known = grantsOfServers.get(urls) ?? new Map<string, { grants: MarkdownImageGrants; expiresAt: number }>()
  grantsOfServers.set(urls, known)
  // The order of the sources counts: the same images in another order are another request.
  const key = [sessionId, messageId, directory, ...sources].join('\0')
  const entry = known.get(key)
  // Taken out in either case: a valid entry is put back at the end as the one used last, an
  // expired one stays out.
  known.delete(key)
  if (entry && entry.expiresAt > Date.now()) {
    known.set(key, entry)
    return entry.grants
  }

  // A rejection reaches the caller before anything is stored, so the next call asks again.
  const grants = await askServer(request, sources, signal)
  for (const oldest of known.keys()) {
    if (known.size < mostRequests) break
    known.delete(oldest)
  }
  known.set(key, { grants, expiresAt: expiryOf(grants) })
  return grants
}

async function askServer(
  { directory, sessionId, messageId }: GrantRequest,
  sources: readonly string[],
  signal: AbortSignal | undefined,
): Promise<MarkdownImageGrants> {
  const response = await runtimeFetch(`/api/morvalen/sessions/${encodeURIComponent(sessionId)}/markdown-image-grants`, {
    method: 'POST',
    directory,
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ directory, messageId, sources }),
    signal,
  })
  if (!response.ok) throw new Error(`Unable to prepare images (${response.status})`)
  const { results } = imageGrantAnswer.parse(await response.json())
  // Starts from errors, so a source that the answer leaves out still has a grant.
  const grants = new Map<string, MarkdownImageGrant>(sources.map((source) => [source, { status: 'error' }]))
  for (const { source, status, path, content, outsideFileGrant, expiresAt } of results) {
    if (status === 'ready' && path) grants.set(source, { status, path, content, outsideFileGrant, expiresAt })
    else grants.set(source, { status: status === 'missing' ? status : 'error' })
  }
  return grants
}

function expiryOf(grants: MarkdownImageGrants): number {
  // One missing picture beside one that holds for an hour makes the whole set expire after 5
  // seconds. Without sources the minimum is Infinity, so an empty set stays until it is pushed
  // out.
  const times = [...grants.values()].map((grant) => (grant.status === 'ready' ? (grant.expiresAt ?? Infinity) : Date.now() + incompleteFor))
  return Math.min(...times)
}
