import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import { isUnconfirmed } from '../../runtime/opencode/errors'
import { openChildStore, watchSessionRecord, writeSessionRecord } from '../lists/child-store-sessions'
import { useGlobalSessions } from '../lists/global-sessions'
import { getDirectoryForSession } from '../directories/session-directory'
import { assertExpectedRuntime } from './session-server'
import { cancelTitleJobs } from './title-jobs'

type Options = {
  directory?: string | null
  expectedRuntimeKey?: string
  /** Of the job that found the title. */
  signal?: AbortSignal
}

/** Rejects when the server refuses, when the signal aborts, and when the window has moved to another server. */
export async function renameSessionAndRefresh(
  sessionId: string,
  title: string,
  { directory: named, expectedRuntimeKey = getRuntimeKey(), signal }: Options = {},
): Promise<void> {
  assertExpectedRuntime(expectedRuntimeKey)
  if (signal) signal.throwIfAborted()
  else cancelTitleJobs(sessionId)
  const directory = named || getDirectoryForSession(sessionId)
  const failure = await opencodeClient.renameSession(sessionId, title, directory).catch((error: unknown) => error)
  assertExpectedRuntime(expectedRuntimeKey)
  if (failure && !isUnconfirmed(failure)) throw failure
  const store = openChildStore(directory)
  const chooseNewest = watchSessionRecord(store, sessionId)
  const read = await opencodeClient.getSession(sessionId, directory).catch(() => null)
  assertExpectedRuntime(expectedRuntimeKey)
  signal?.throwIfAborted()
  // Only its answer may have been lost.
  if (failure && read?.title !== title) throw failure
  // The session has its new name all the same, which an event tells.
  if (!read) return
  const session = { ...chooseNewest(read), title: read.title }
  useGlobalSessions.getState().upsertSession(session)
  writeSessionRecord(store, session)
}
