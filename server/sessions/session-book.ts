import type { SessionInfo } from '@opencode/client'
import { join } from 'node:path'
import { z } from 'zod'
import type { GoalMetadata, MorvalenMetadata } from '../../src/contract/sessions'
import { oneAtATime } from '../../src/lib/in-turn'
import { isRecord } from '../../src/lib/is-record'
import type { MessageStream } from '../opencode/stream/message-stream'
import type { Log } from '../log'
import { HttpFailure } from '../http/failure'
import { JsonFile } from '../storage/json-file'
import { mergeMetadata, refuseForbiddenKeys, type Metadata } from './merge-metadata'

const keptSchema = z.looseObject({
  metadata: z.record(z.string(), z.unknown()).optional(),
  /** Null: restored here, whatever OpenCode's own record says. */
  archivedAt: z.number().nullable().optional(),
  /** Too long to travel with the metadata. */
  goalObjective: z.string().optional(),
})
type Kept = z.output<typeof keptSchema>
type ById<Value> = Readonly<Record<string, Value>>

/** What the other rooms know of the book. */
export type SessionBook = {
  metadata(sessionId: string): Record<string, unknown>
  /** `goalId`: refused unless this is still the session's goal. */
  patchMetadata(sessionId: string, patch: Record<string, unknown>, goalId?: string): Promise<Record<string, unknown>>
  archivedAt(sessionId: string): number | null
  /** Whether it shows in the archive. Users archive in their terminals, too, also while nobody hears of it here. */
  isArchived(session: SessionInfo): boolean
  /** Called when metadata has changed. */
  onMetadata(listener: (sessionId: string, metadata: Record<string, unknown>, before: Record<string, unknown>) => void): void
  /** The sessions whose metadata passes this test. */
  listWhere(test: (metadata: Record<string, unknown>) => boolean): string[]
  /** The text of the session's goal, where it is too long for the metadata. */
  goalObjective(sessionId: string): string | null
  keepGoalObjective(sessionId: string, objective: string, goalId?: string): Promise<void>
  /** Called for each session that comes back from the archive. */
  onRestored(listener: (sessionId: string) => void): void
  /** Adds what the server keeps (metadata, archive time) to a session record of OpenCode. */
  complete<Session extends { id: string }>(session: Session): Session
  forget(sessionId: string): Promise<void>
  /** Directories of the sessions this server has seen. */
  knownDirectories(): string[]
}

export type SessionArchive = SessionBook & {
  /** Archives sessions that exist. Those that are archived already keep their time. Rejects when the one that they make room for is, too. */
  archive(sessionIds: string[], archivedAt: number, keptId?: string): Promise<{ id: string; archivedAt: number }[]>
  restore(sessionIds: string[]): Promise<void>
  noteDirectory(sessionId: string, directory: string): void
}

/** What this server keeps about OpenCode's sessions, on disk, since OpenCode has no place for it. */
export async function openSessionBook(dataDirectory: string, stream: MessageStream, log: Log): Promise<SessionArchive> {
  const file = await JsonFile.open<ById<Kept>>(join(dataDirectory, 'sessions.json'), byId(), readById(keptSchema))
  const directories = await JsonFile.open<Record<string, string>>(
    join(dataDirectory, 'session-directories.json'),
    byId(),
    readById(z.string()),
  )
  let sessions = file.value
  const inTurn = oneAtATime()
  let knownDirectories: string[] | null = null
  const restoreListeners: ((sessionId: string) => void)[] = []
  const metadataListeners: Parameters<SessionBook['onMetadata']>[0][] = []

  /** One change after the other. It counts, and is announced, when it is on disk. */
  function change(sessionIds: string[], update: (kept: Kept) => Kept, announceIt?: () => void): Promise<void> {
    return inTurn(async () => {
      const next = byId(sessions)
      for (const id of sessionIds) {
        next[id] = update(sessions[id] ?? {})
        if (JSON.stringify(next[id]) === '{}') delete next[id]
      }
      if (sessionIds.every((id) => JSON.stringify(next[id]) === JSON.stringify(sessions[id]))) return
      file.value = next
      await file.save()
      sessions = next
      announceIt?.()
    })
  }

  function announce(type: string, sessionID: string, properties: Record<string, unknown>): void {
    stream.publish({ type, properties: { sessionID, ...properties } }, directories.value[sessionID])
  }

  function saveDirectories(): void {
    knownDirectories = null
    directories.save().catch((error) => log.warn('sessions', 'The folders of the sessions could not be saved', error))
  }

  const book: SessionArchive = {
    metadata: (sessionId) => sessions[sessionId]?.metadata ?? {},
    archivedAt: (sessionId) => sessions[sessionId]?.archivedAt ?? null,
    isArchived: (session) => book.complete(session).time.archived !== undefined,
    listWhere: (test) => Object.keys(sessions).filter((id) => test(sessions[id]?.metadata ?? {})),
    goalObjective: (sessionId) => sessions[sessionId]?.goalObjective ?? null,
    onRestored: (listener) => void restoreListeners.push(listener),
    onMetadata: (listener) => void metadataListeners.push(listener),

    keepGoalObjective: (sessionId, goalObjective, goalId) =>
      change([sessionId], (kept) => {
        refuseOtherGoal(kept.metadata, goalId)
        return { ...kept, goalObjective }
      }),

    async patchMetadata(sessionId, patch, goalId) {
      refuseForbiddenKeys(patch)
      let [before, metadata]: Metadata[] = [{}, {}]
      const merge = (kept: Kept): Kept => {
        before = kept.metadata ?? {}
        refuseOtherGoal(before, goalId)
        metadata = mergeMetadata(before, patch)
        // The text of a goal goes with it.
        const keepsObjective = !isRecord(patch.morvalen) || !('goal' in patch.morvalen) || goalOf(metadata)?.objectiveFile === true
        return {
          ...kept,
          metadata: Object.keys(metadata).length > 0 ? metadata : undefined,
          goalObjective: keepsObjective ? kept.goalObjective : undefined,
        }
      }
      await change([sessionId], merge, () => {
        announce('morvalen:session-metadata', sessionId, { metadata })
        for (const listener of metadataListeners) listener(sessionId, metadata!, before!)
      })
      return metadata!
    },

    async archive(sessionIds, archivedAt, keptId) {
      const archived = () => sessionIds.map((id) => ({ id, archivedAt: sessions[id]?.archivedAt ?? archivedAt }))
      await change(
        sessionIds,
        (kept) => {
          // Two devices may keep different ones at the same time: the first wins.
          if (keptId && book.archivedAt(keptId) !== null)
            throw new HttpFailure(409, 'The session to keep is in the archive by now.', { code: 'CHANGED' })
          return { ...kept, archivedAt: kept.archivedAt ?? archivedAt }
        },
        () => archived().forEach(({ id, archivedAt: time }) => announce('morvalen:session-archived', id, { archivedAt: time })),
      )
      return archived()
    },

    restore(sessionIds) {
      const tell = () => restoreListeners.forEach((listener) => sessionIds.forEach(listener))
      return change(sessionIds, (kept) => ({ ...kept, archivedAt: null }), tell)
    },

    complete(session) {
      const { location, time } = session as { location?: { directory?: string }; time?: { archived?: number } }
      if (location?.directory) book.noteDirectory(session.id, location.directory)
      const kept = sessions[session.id]
      const archived = kept?.archivedAt === undefined ? time?.archived : (kept.archivedAt ?? undefined)
      return { ...session, metadata: kept?.metadata ?? {}, time: { ...time, archived } }
    },

    async forget(sessionId) {
      if (sessionId in directories.value) {
        delete directories.value[sessionId]
        saveDirectories()
      }
      await change([sessionId], () => ({}))
    },

    noteDirectory(sessionId, directory) {
      if (directories.value[sessionId] === directory) return
      directories.value[sessionId] = directory
      saveDirectories()
    },

    knownDirectories() {
      knownDirectories ??= [...new Set(Object.values(directories.value))]
      return knownDirectories
    },
  }
  return book
}

/** What has no id is the rest of a goal that was removed. */
export function goalOf(metadata: Metadata): GoalMetadata | undefined {
  const goal = (metadata as { morvalen?: MorvalenMetadata }).morvalen?.goal
  return goal?.id ? goal : undefined
}

function refuseOtherGoal(metadata: Metadata = {}, goalId?: string): void {
  if (goalId !== undefined && goalOf(metadata)?.id !== goalId)
    throw new HttpFailure(409, 'This goal was removed or replaced meanwhile.', { code: 'CHANGED' })
}

/** Objects without a prototype: every id is a safe key. */
function byId<Value>(...parts: ById<Value>[]): Record<string, Value> {
  return Object.assign(Object.create(null), ...parts)
}

function readById<Value>(schema: z.ZodType<Value>): (raw: unknown) => Record<string, Value> {
  return (raw) => byId(z.record(z.string(), schema).parse(raw))
}
