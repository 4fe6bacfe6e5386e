import type { FileDiffInfo, LocationGetOutput, ModelRef, SessionRevert } from '@opencode/client'
import { z } from 'zod'
import { type SessionStatuses, sessionStatuses } from '../../contract/sessions'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { normalizeCandidatePath } from '../../lib/paths'
import { runtimeFetch } from '../request'
import type { ClientCore } from './client-core'
import { convertProject, convertSession, convertVcs } from './conversion/convert-records'
import { toSyntheticMetadata } from './conversion/synthetic-metadata'
import { runOpenCodeOperation } from './errors'
import { isAutoModel } from '../../contract/auto-model'
import { type ModelReference, toOpenCodeModel } from './model-reference'
import type { ProjectRecord, SessionRecord, VcsRecord } from './records'

type Directory = string | null | undefined

export type PageCursor = { next?: string; previous?: string }

export type SessionPageOptions = {
  directory?: Directory
  /** The sessions of all folders. */
  global?: boolean
  limit?: number
  order?: 'asc' | 'desc'
  search?: string
  cursor?: string
  /** Null: only root sessions. */
  parentID?: string | null
}

export type SessionPage = { sessions: SessionRecord[]; cursor: PageCursor; spaces?: ListedSpace[] }

export type NewSession = {
  id?: string
  title?: string
  agent?: string
  model?: ModelReference | ModelRef
  metadata?: Record<string, unknown>
}

/** Null: what was taken back has come back. "committed": it became final. */
export type LoggedRevert = { at: number; revert: SessionRevert | null | 'committed' }

/** In milliseconds. The log of a long session is long, and somebody waits for it. */
const logTimeout = 5_000

/** The state "stale": this space's sessions are not all listed, so none of them may be forgotten. */
const listedSpaces = z.array(z.object({ id: z.string(), directory: z.string(), state: z.enum(['complete', 'stale']) }))
export type ListedSpace = z.output<typeof listedSpaces>[number]

const activeSessions = z.record(z.string(), z.unknown())
const sessionPageSize = 100
/** Around a change. Without a number OpenCode sends whole files. */
const unchangedLines = 3

export function readCursor({ next, previous }: { next?: string | null; previous?: string | null }): PageCursor {
  return { ...(next && { next }), ...(previous && { previous }) }
}

/** Sessions with their models, agents and reverts, their projects, and which of them are at work. */
export function createSessionOperations(core: ClientCore) {
  const { clientFor, resolveDirectory } = core

  async function listSessionsPage(options: SessionPageOptions = {}): Promise<SessionPage> {
    const { directory, global, limit = sessionPageSize, ...filters } = options
    const folder = global ? null : resolveDirectory(directory)
    const client = folder ? core.getScopedSdkClient(folder) : core.getSdkClient()
    const input = { ...filters, limit, directory: folder ?? undefined }
    const answer = await runOpenCodeOperation('session.list', () => client.session.list(input))
    const spaces = global ? listedSpaces.safeParse((answer as { spaces?: unknown }).spaces) : null
    return {
      sessions: answer.data.map(convertSession),
      cursor: readCursor(answer.cursor),
      ...(spaces?.success && { spaces: spaces.data }),
    }
  }

  function getLocation(directory?: Directory): Promise<LocationGetOutput> {
    return runOpenCodeOperation('location.get', () => clientFor(directory).location.get())
  }

  return {
    listSessionsPage,
    getLocation,

    /** The first page only. */
    async listSessions(directory?: Directory): Promise<SessionRecord[]> {
      return (await listSessionsPage({ directory })).sessions
    },

    async createSession({ model, metadata, ...input }: NewSession, directory?: Directory): Promise<SessionRecord> {
      const folder = resolveDirectory(directory)
      const chosen = model && toOpenCodeModel(model)
      const session = {
        ...input,
        metadata: metadata && toSyntheticMetadata(metadata),
        model: chosen && !isAutoModel(chosen.providerID, chosen.id) ? chosen : undefined,
        location: folder ? { directory: folder } : undefined,
      }
      return convertSession(await runOpenCodeOperation('session.create', () => clientFor(folder).session.create(session)))
    },

    async getSession(sessionID: string, directory?: Directory): Promise<SessionRecord> {
      return convertSession(await runOpenCodeOperation('session.get', () => clientFor(directory).session.get({ sessionID })))
    },

    async deleteSession(sessionID: string, directory?: Directory): Promise<true> {
      await runOpenCodeOperation('session.remove', () => clientFor(directory).session.remove({ sessionID }))
      return true
    },

    renameSession(sessionID: string, title: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('session.update', () => clientFor(directory).session.update({ sessionID, title }))
    },

    moveSession(sessionID: string, targetDirectory: string, { delivery }: { delivery?: 'steer' | 'queue' } = {}): Promise<void> {
      const directory = normalizeCandidatePath(targetDirectory) ?? targetDirectory
      return runOpenCodeOperation('session.move', () => core.getSdkClient().session.move({ sessionID, directory, delivery }))
    },

    switchSessionModel(sessionID: string, model: ModelReference | ModelRef, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('session.switchModel', () => {
        return clientFor(directory).session.switchModel({ sessionID, model: toOpenCodeModel(model) })
      })
    },

    switchSessionAgent(sessionID: string, agent: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('session.switchAgent', () => clientFor(directory).session.switchAgent({ sessionID, agent }))
    },

    /** The new session keeps the messages before `before`, or all of them. */
    async forkSession(sessionID: string, { directory, before }: { directory?: Directory; before?: string } = {}): Promise<SessionRecord> {
      const { session } = clientFor(directory)
      return convertSession(await runOpenCodeOperation('session.fork', () => session.fork({ sessionID, before })))
    },

    /** A fork that began with the messages before `before`, or with all of them, and is not among these sessions. */
    async findFork(
      sessionID: string,
      { directory, before, known }: { directory?: Directory; before?: string; known: ReadonlySet<string> },
    ): Promise<SessionRecord | null> {
      const input = { directory: resolveDirectory(directory) ?? undefined, limit: sessionPageSize }
      const { data } = await runOpenCodeOperation('session.list', () => clientFor(directory).session.list(input))
      const found = data.find(({ id, fork }) => {
        if (fork?.sessionID !== sessionID || known.has(id)) return false
        return fork.boundary.type === 'before' ? fork.boundary.messageID === before : before === undefined
      })
      return found ? convertSession(found) : null
    },

    /** The files go back to how they were before the message, too. */
    stageRevert(sessionID: string, messageID: string, directory?: Directory): Promise<SessionRevert> {
      const input = { sessionID, messageID, files: true }
      return runOpenCodeOperation('session.revert.stage', () => clientFor(directory).session.revert.stage(input))
    },

    /** Deletes what is taken back, as the next prompt would. */
    commitRevert(sessionID: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('session.revert.commit', () => clientFor(directory).session.revert.commit({ sessionID }))
    },

    clearRevert(sessionID: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('session.revert.clear', () => clientFor(directory).session.revert.clear({ sessionID }))
    },

    /** What has become of each revert since the session began. */
    async listReverts(sessionID: string, directory?: Directory): Promise<LoggedRevert[]> {
      const reverts: LoggedRevert[] = []
      const log = clientFor(directory).session.log({ sessionID }, { signal: AbortSignal.timeout(logTimeout) })
      for await (const event of log) {
        if (event.type === 'session.revert.staged') reverts.push({ at: event.created, revert: event.data.revert })
        if (event.type === 'session.revert.cleared') reverts.push({ at: event.created, revert: null })
        if (event.type === 'session.revert.committed') reverts.push({ at: event.created, revert: 'committed' })
      }
      return reverts
    },

    async compactSession(sessionID: string, directory?: Directory): Promise<void> {
      await runOpenCodeOperation('session.compact', () => clientFor(directory).session.compact({ sessionID }))
    },

    /** `resume`: the agent goes on with what was sent into its turn and is still unread. */
    async abortSession(sessionID: string, directory?: Directory, { resume = false } = {}): Promise<true> {
      await runOpenCodeOperation('session.interrupt', () =>
        clientFor(directory).session.interrupt({ sessionID, ...(resume && { resume }) }),
      )
      return true
    },

    /** The session's running shells and subagents go on in the background. */
    backgroundSessionWork(sessionID: string, directory?: Directory): Promise<void> {
      return runOpenCodeOperation('session.background', () => clientFor(directory).session.background({ sessionID }))
    },

    async generateSessionText(sessionID: string, prompt: string, directory?: Directory): Promise<string> {
      const { session } = clientFor(directory)
      return (await runOpenCodeOperation('session.generate', () => session.generate({ sessionID, prompt }))).text
    },

    /** What the agent changed in its answers to a message. */
    getSessionTurnDiff(sessionID: string, messageID: string, directory?: Directory): Promise<FileDiffInfo[]> {
      const turn = { sessionID, from: messageID, context: unchangedLines }
      return runOpenCodeOperation('session.diff', () => clientFor(directory).session.diff(turn))
    },

    /** The sessions at work in all folders, or in the space of `directory`; null when that can't be told. */
    async getActiveSessionStatuses(directory?: Directory): Promise<Record<string, { type: 'busy' }> | null> {
      const client = spaceIdOfDirectory(directory) ? core.getScopedSdkClient(directory) : core.getSdkClient()
      try {
        const active = activeSessions.parse(await client.session.active())
        return Object.fromEntries(Object.keys(active).map((sessionID) => [sessionID, { type: 'busy' as const }]))
      } catch {
        return null
      }
    },

    /** Those of the user's machine, also while the window works in an isolated space. */
    async listProjects(): Promise<ProjectRecord[]> {
      return (await runOpenCodeOperation('project.list', () => core.getSdkClient().project.list())).map(convertProject)
    },

    async getCurrentProject(directory?: Directory): Promise<LocationGetOutput['project']> {
      return (await getLocation(directory)).project
    },

    async getVcs(directory?: Directory): Promise<VcsRecord> {
      return convertVcs((await runOpenCodeOperation('vcs.get', () => clientFor(directory).vcs.get())).data)
    },

    /** What the server itself knows of all sessions; null when it does not answer. */
    getHostSessionStatusSnapshot(): Promise<SessionStatuses | null> {
      return readServerState('/api/sessions/status', sessionStatuses)
    },
  }
}

async function readServerState<Schema extends z.ZodType>(path: string, schema: Schema): Promise<z.output<Schema> | null> {
  try {
    const response = await runtimeFetch(path, { headers: { Accept: 'application/json' } })
    return response.ok ? schema.parse(await response.json()) : null
  } catch {
    return null
  }
}
