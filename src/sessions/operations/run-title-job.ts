import { getRuntimeKey, onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import type { SessionRecord } from '../../runtime/opencode/records'
import { type SessionTitleTarget, setTitleJob, useTitleJobsStore } from './title-jobs'

export type SessionTitleJob<Turn> = {
  signal: AbortSignal
  prepare(signal: AbortSignal): Promise<{ session: SessionRecord; turns: Turn[] }>
  generate(session: SessionRecord, turns: Turn[], signal: AbortSignal): Promise<string>
  /** The session as it is by now. */
  readSession(): Promise<SessionRecord>
  saveTitle(title: string, signal: AbortSignal): Promise<void>
}

export function titleTargetKey({ runtimeKey, directory, sessionID }: SessionTitleTarget): string {
  return JSON.stringify([runtimeKey, directory, sessionID])
}

/** Runs a job for a session unless one is running already. It is aborted, without an error, when the window changes the server. */
export async function startSessionTitleJob(target: SessionTitleTarget, run: (signal: AbortSignal) => Promise<void>): Promise<void> {
  const key = titleTargetKey(target)
  if (useTitleJobsStore.getState().pending.has(key)) return
  const controller = new AbortController()
  setTitleJob(key, { target, controller })
  const stopListening = onRuntimeEndpointWillChange(({ runtimeKey, previousRuntimeKey }) => {
    if (runtimeKey !== previousRuntimeKey) controller.abort()
  })
  try {
    if (getRuntimeKey() === target.runtimeKey) await run(controller.signal)
  } catch (error) {
    if (!controller.signal.aborted) throw error
  } finally {
    stopListening()
    setTitleJob(key, null)
  }
}

/** Saves the title only when the session is still the one that it was made for. */
export async function runSessionTitleJob<Turn>(job: SessionTitleJob<Turn>): Promise<void> {
  const { signal } = job
  const step = async <Result>(task: () => Promise<Result>): Promise<Result> => {
    signal.throwIfAborted()
    const result = await task()
    signal.throwIfAborted()
    return result
  }
  const { session, turns } = await step(() => job.prepare(signal))
  if (turns.length === 0) throw new Error('No completed turns')
  const title = await step(() => job.generate(session, turns, signal))
  const current = await step(() => job.readSession())
  const isUnchanged =
    current.title === session.title &&
    current.directory === session.directory &&
    current.time.archived === session.time.archived &&
    current.revert?.messageID === session.revert?.messageID
  if (isUnchanged) await step(() => job.saveTitle(title, signal))
}
