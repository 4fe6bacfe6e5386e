/*
 * Changes one session's metadata on the server and brings this window's records in line with the
 * answer. The session is fetched anew, the caller's function derives the next metadata from it,
 * and only the nested difference goes out as a patch. The runtime key is checked at the start and
 * after both requests, before the lists and the remembered folder are touched.
 */
import { isRecord } from '../../lib/is-record'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { SessionRecord } from '../../runtime/opencode/records'
import { isSameContent } from '../../sync/same-content'
import { openChildStore, watchSessionRecord, writeSessionRecord } from '../lists/child-store-sessions'
import { useGlobalSessions } from '../lists/global-sessions'
import { getDirectoryForSession } from '../directories/session-directory'
import { rememberSessionDirectory } from '../session-memory'
import { assertExpectedRuntime, patchSessionMetadata } from '../operations/session-server'

type Metadata = Record<string, unknown>

/**
 * Changes what the server keeps with a session. `update` gets it as it is now; only the differences are sent, so what
 * others change meanwhile stays.
 */
export async function updateSessionMetadata(
  sessionId: string,
  directory: string | null | undefined,
  update: (metadata: Metadata) => Metadata,
  expectedRuntimeKey: string = getRuntimeKey(),
): Promise<SessionRecord> {
  assertExpectedRuntime(expectedRuntimeKey)
  const folder = directory || getDirectoryForSession(sessionId)
  // Set up before the first request, because the fetched record is weighed by it only after both
  // waits.
  const chooseNewest = watchSessionRecord(openChildStore(folder), sessionId)
  const session = await opencodeClient.getSession(sessionId, folder)
  assertExpectedRuntime(expectedRuntimeKey)
  const metadata = session.metadata ?? {}
  const merged = await patchSessionMetadata(sessionId, createMetadataPatch(metadata, update(metadata)), folder)
  assertExpectedRuntime(expectedRuntimeKey)

  // The metadata comes from the answer to the patch, whichever record is chosen.
  const updated = { ...chooseNewest(session), metadata: merged }
  const place = updated.directory || folder
  useGlobalSessions.getState().upsertSession(updated)
  rememberSessionDirectory(sessionId, place)
  writeSessionRecord(openChildStore(place), updated)
  return updated
}

/** What the server must merge into the former metadata to get the new one: null removes a key. */
export function createMetadataPatch(former: Metadata, next: Metadata): Metadata {
  const patch: Metadata = {}
  // From { a: 1, b: 2 } to { a: 1 } this gives { b: null }.
  for (const key of Object.keys(former)) if (next[key] === undefined) patch[key] = null
  for (const [key, value] of Object.entries(next)) {
    const known = former[key]
    if (value === undefined || isSameContent(known, value)) continue
    // Two records are compared key by key: { g: { x: 1, y: 2 } } to { g: { x: 1, y: 3 } } sends {
    // g: { y: 3 } }.
    patch[key] = isRecord(known) && isRecord(value) ? createMetadataPatch(known, value) : value
  }
  return patch
}
