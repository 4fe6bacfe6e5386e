/*
 * A session's finished turns are turned into a prompt for a small model, and its answer becomes
 * the new title. The menu entry first prepares while the menu is open, to learn whether there is
 * anything to name; a click then runs a job that prepares again, generates, reads the session once
 * more and saves. An abort signal runs through these steps, and the work is tied to the server key
 * from the sync context. Pending jobs live in a shared store, so an entry shows as busy even when
 * another view started the job.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { requestSmallModelGeneration } from '../../config/models/small-model'
import { useSmallModelAvailability } from '../../config/models/small-model-availability'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { isRecord } from '../../lib/is-record'
import { normalizePath } from '../../lib/paths'
import { onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { isVSCodeWebView } from '../../runtime/platform'
import { captureRuntime, runtimeChangedError } from '../../runtime/runtime-guard'
import type { HistoryTarget, MessageLoader } from '../../sync/messages/message-loader'
import { useSyncContext } from '../../sync/sync-context'
import { notify } from '../notify'
import { renameSessionAndRefresh } from './rename-session'
import { runSessionTitleJob, startSessionTitleJob, titleTargetKey } from './run-title-job'
import { useTitleJobsStore } from './title-jobs'
import { collectTitleTurns, hasEnoughTurns, readTitle, type TitleTurn, writeTranscript } from './title-turns'

// A small model finds a title for a session from what was talked about in it.

const titleInstruction = [
  'You name conversations between a developer and a coding agent.',
  'Answer with one title for the conversation below and nothing else.',
  'At most seven words, in the language of the user, without quotes and without a full stop.',
  'Name the task or topic as the user would look for it later; leave out words such as "chat", "help" or "session".',
  'Keep the current title when it still fits.',
].join(' ')

type TitleRequest = { turns: readonly TitleTurn[]; currentTitle: string; directory: string; signal: AbortSignal }

export async function generateSessionTitle({ turns, currentTitle, directory, signal }: TitleRequest): Promise<string> {
  // The provider and model of the latest answer go along as preference, so a session that changed
  // models follows the last one.
  const last = turns.at(-1)
  if (!last) throw new Error('No completed turns')
  const response = await requestSmallModelGeneration(
    {
      prompt: `**Current title:** ${currentTitle}\n\n---\n\n${writeTranscript(turns)}`,
      system: titleInstruction,
      directory,
      preferredProviderID: last.assistant.info.providerID,
      preferredModelID: last.assistant.info.modelID,
      restrictToPreferredProvider: true,
    },
    { signal, notifyOnError: false },
  )
  if (!response.ok) throw new Error('Session title generation failed')
  const answer: unknown = await response.json()
  // The body comes unchecked: anything but a record counts as no text, and then fails like an
  // unusable title.
  const title = readTitle(isRecord(answer) ? answer.text : null)
  if (!title) throw new Error('Session title generation failed')
  return title
}

type TurnsRequest = {
  loader: MessageLoader
  target: HistoryTarget
  /**
   * A function and not a list, because the records grow with each page that is loaded.
   */
  getRecords(): readonly MessageWithParts[]
  revertMessageID: string | undefined
  signal: AbortSignal
}

/** Loads as much of the history as a title needs. */
export async function loadTitleTurns({ loader, target, getRecords, revertMessageID, signal }: TurnsRequest): Promise<TitleTurn[]> {
  signal.throwIfAborted()
  const { resolved, status } = loader.getSnapshot(target)
  // History that was never resolved, or whose last load failed, is loaded by force; otherwise what
  // is there may do.
  await loader.ensure(target, { force: !resolved || status === 'error' })
  signal.throwIfAborted()
  // Taken after `ensure` and compared in each round. If it changes meanwhile, reading stops, so
  // that pages of different generations aren't mixed.
  const { generation } = loader.getSnapshot(target)
  const usedCursors = new Set<string>()
  for (;;) {
    signal.throwIfAborted()
    const snapshot = loader.getSnapshot(target)
    if (snapshot.status !== 'ready' || snapshot.generation !== generation) {
      throw snapshot.error ?? new Error('Session history is unavailable')
    }
    const turns = collectTitleTurns(getRecords(), revertMessageID)
    // A complete history is returned however short it is, even with no turns at all; callers must
    // expect an empty list.
    if (hasEnoughTurns(turns) || snapshot.complete) return turns
    // Guards the endless loop. If the cursor is "x" before a load and "x" again after it, the
    // second round throws. A missing cursor in an incomplete history is just as hopeless.
    if (!snapshot.cursor || usedCursors.has(snapshot.cursor)) throw new Error('Session history pagination made no progress')
    usedCursors.add(snapshot.cursor)
    await loader.loadOlder(target)
  }
}

// ---- for views

/** Titles are written by the server, which an editor's window does not have. */
function canGenerateTitles(): boolean {
  return !isVSCodeWebView()
}

function useSessionTitleGeneration(sessionID: string, directory: string | null) {
  const { childStores, messageLoader: loader, runtimeKey } = useSyncContext()

  // Must keep its identity between renders: the effect in `useAiRenameAction` depends on it, and a
  // new function each time would read the history again and again.
  const prepare = useCallback(
    async (signal: AbortSignal): Promise<{ session: SessionRecord; turns: TitleTurn[] }> => {
      if (!directory || !canGenerateTitles()) throw new Error('Session title generation is unavailable')
      // Repeated after each wait, since an abort or a change of server can fall into any of them.
      const check = () => {
        signal.throwIfAborted()
        if (captureRuntime().runtimeKey !== runtimeKey) throw runtimeChangedError()
      }
      check()
      const session = await opencodeClient.getSession(sessionID, directory)
      check()
      if (normalizePath(session.directory) !== normalizePath(directory)) throw new Error('Session moved')
      const store = childStores.ensureChild(directory, { bootstrap: false })
      const target = { directory, sessionID }
      // Held while pages are read, and released in `finally`, so a failure or an abort gives it
      // back too.
      const release = loader.retainSessionHistory(target)
      try {
        const getRecords = () => {
          // Reads the state at the time of the call, so pages loaded since the last round are
          // included. A message without parts gets an empty list.
          const { message, part } = store.getState()
          return (message[sessionID] ?? []).map((info) => ({ info, parts: part[info.id] ?? [] }))
        }
        const turns = await loadTitleTurns({ loader, target, getRecords, revertMessageID: session.revert?.messageID, signal })
        check()
        return { session, turns }
      } finally {
        release()
      }
    },
    [childStores, loader, runtimeKey, sessionID, directory],
  )

  const rename = useCallback(async (): Promise<void> => {
    if (!directory) return
    await startSessionTitleJob({ runtimeKey, directory, sessionID }, (signal) =>
      runSessionTitleJob({
        signal,
        prepare,
        generate: ({ title }, turns) => generateSessionTitle({ turns, currentTitle: title, directory, signal }),
        // The job needs a fresh copy to compare with the one from `prepare`; a session that was
        // renamed, moved, archived or reverted meanwhile doesn't get the title.
        readSession: () => opencodeClient.getSession(sessionID, directory),
        saveTitle: (title) => renameSessionAndRefresh(sessionID, title, { directory, expectedRuntimeKey: runtimeKey, signal }),
      }),
    )
  }, [prepare, runtimeKey, sessionID, directory])

  return useMemo(() => ({ prepare, rename }), [prepare, rename])
}

/** A title is being written for the session. */
function useAiRenamePending(sessionID: string, directory: string | null): boolean {
  const { runtimeKey } = useSyncContext()
  return useTitleJobsStore(({ pending }) => directory !== null && pending.has(titleTargetKey({ runtimeKey, directory, sessionID })))
}

/**
 * 'error' stands for a failed check only. It is no obstacle below, so the entry stays usable and a
 * click tries again.
 */
type Readiness = 'checking' | 'ready' | 'empty' | 'error'

/** The menu entry that writes a title: whether it can be used, and why not. `enabled`: the menu is open. */
export function useAiRenameAction(sessionID: string, directory: string | null, enabled: boolean) {
  const { t } = useI18n()
  const { prepare, rename } = useSessionTitleGeneration(sessionID, directory)
  const pending = useAiRenamePending(sessionID, directory)
  const [isSupported] = useState(canGenerateTitles)
  const noSmallModel = useSmallModelAvailability(directory, enabled && isSupported) === 'unavailable'
  const [readiness, setReadiness] = useState<Readiness>('checking')

  useEffect(() => {
    // As `pending` is a dependency, readiness is checked anew once a job has ended.
    if (!enabled || !directory || !isSupported || pending) return
    const controller = new AbortController()
    const settle = (result: Readiness) => {
      // An aborted check may still settle later; its result must not overwrite that of a newer
      // one.
      if (!controller.signal.aborted) setReadiness(result)
    }
    const stopListening = onRuntimeEndpointWillChange(() => controller.abort())
    prepare(controller.signal).then(
      ({ turns }) => settle(turns.length > 0 ? 'ready' : 'empty'),
      () => settle('error'),
    )
    return () => {
      stopListening()
      controller.abort()
      // Without this the entry would open again with the result of the last time, perhaps of
      // another session.
      setReadiness('checking')
    }
  }, [enabled, directory, isSupported, pending, prepare])

  const obstacles: [isMet: boolean, hint: TranslationKey][] = [
    [!isSupported, 'sessions.aiRename.unsupported'],
    [pending, 'sessions.aiRename.generating'],
    [noSmallModel, 'sessions.aiRename.noSmallModel'],
    [readiness === 'checking', 'sessions.aiRename.checking'],
    [readiness === 'empty', 'sessions.aiRename.noCompletedTurns'],
  ]
  // The first that is met gives the hint, so the order matters. While a title is being written,
  // readiness is back at 'checking' as well, and the user reads that it is generating.
  const obstacle = obstacles.find(([isMet]) => isMet)
  const run = useCallback(() => {
    rename().catch(() => notify('error', 'sessions.aiRename.failed'))
  }, [rename])
  return {
    pending,
    disabled: !directory || obstacle !== undefined,
    hint: t(obstacle?.[1] ?? 'sessions.sidebar.session.menuHint.aiRename'),
    run,
  }
}
