import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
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
  await opencodeClient.renameSession(sessionId, title, directory)
  assertExpectedRuntime(expectedRuntimeKey)
  const store = openChildStore(directory)
  const chooseNewest = watchSessionRecord(store, sessionId)
  const read = await opencodeClient.getSession(sessionId, directory).catch(() => null)
  assertExpectedRuntime(expectedRuntimeKey)
  signal?.throwIfAborted()
  // The session has its new name all the same, which an event tells.
  if (!read) return
  const session = { ...chooseNewest(read), title: read.title }
  useGlobalSessions.getState().upsertSession(session)
  writeSessionRecord(store, session)
}
