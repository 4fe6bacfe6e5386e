/*
 * Carries out what callers ask of sessions by joining the book, which holds records and logs, with
 * the scheduler, which takes input and runs. Most calls by id load the session first and fail with
 * SessionNotFoundError when there is none; move, remove and fork expect a loaded one. New
 * sessions, whether created, forked or imported, are answered only once their log has been
 * flushed. Environments are the one state held here, beside the book and not in any log.
 */
import type { ModelRef, SessionForkBoundary, SessionInfo, SessionMessageInfo, SessionTransferData } from '@opencode/client'
import { ApiError, messageNotFound } from '../http/errors'
import { ascendingId, newSessionId } from '../ids'
import type { Kernel, NewSession, SessionEventData, SessionEventType, Sessions } from '../kernel'
import { type Locations, placeOf } from '../projects/locations'
import type { SnapshotStore } from '../snapshots/snapshot-store'
import { closeOpenWork } from './close-open-work'
import { noTokens } from './project-event'
import type { Scheduler } from './scheduler'
import { SessionBook } from './session-book'
import type { StoredSession } from './stored-session'

/** What can be done with sessions, for the routes and for the other half of the agent. */
export class SessionService implements Sessions {
  /** Kept in memory only: such variables are often secrets. */
  #environments = new Map<string, Record<string, string>>()

  /**
   * The kernel is fetched through a function at each use, so it need not exist yet when the
   * service is constructed.
   */
  constructor(
    private readonly book: SessionBook,
    private readonly scheduler: Scheduler,
    private readonly locations: Locations,
    private readonly snapshots: SnapshotStore,
    private readonly version: string,
    private readonly kernel: () => Kernel,
  ) {}

  /**
   * The loaded session stays in the book's entry, so callers that change it work on the same
   * object. Sessions from requireForReading may be separate copies and must not be changed.
   */
  async require(sessionID: string): Promise<StoredSession> {
    return existing(await this.book.load(sessionID), sessionID)
  }

  /** For who changes nothing in it. */
  async requireForReading(sessionID: string): Promise<StoredSession> {
    return existing(await this.book.loadForReading(sessionID), sessionID)
  }

  /**
   * Answers from the record in memory without reading the log; an unknown id gives null, not an
   * error.
   */
  async get(sessionID: string): Promise<SessionInfo | null> {
    return this.book.record(sessionID)
  }

  async messages(sessionID: string): Promise<SessionMessageInfo[]> {
    // Only the array is copied. The messages in it are still those of the session and must not be
    // changed.
    return [...(await this.require(sessionID)).state.messages]
  }

  /**
   * Can be repeated with the same id: a session that exists is answered as it is, and the rest of
   * the input is ignored.
   */
  async create(input: NewSession & { id?: string }): Promise<SessionInfo> {
    const known = input.id === undefined ? null : this.book.record(checkedId(input.id))
    if (known) return known
    const location = await this.locations.locateExisting(input.directory)
    const { catalog } = this.kernel()
    const agent = input.agent ?? (await catalog.defaultAgent(location.directory))
    // The agent has to be settled first, because its own model goes before the default one.
    const model = input.model ?? (await this.#modelOf(agent, location.directory))
    const sessionID = input.id ?? newSessionId()
    // The same request may have come twice while these were looked up.
    const made = this.book.record(sessionID)
    // No await may come between this check and the creation. The book enters the session
    // synchronously, so a second request with the same id finds it here instead of beginning the
    // log twice.
    if (made) return made
    const session = this.book.create('session.created', {
      sessionID,
      ...placeOf(location),
      ...(input.parentID && { parentID: input.parentID }),
      ...(input.title && { title: input.title }),
      agent,
      model,
      ...this.#origin(sessionID),
    })
    await session.flushed()
    return session.info
  }

  async prompt(sessionID: string, input: Parameters<Sessions['prompt']>[1]): Promise<string> {
    const { text, metadata, delivery = 'steer' } = input
    const session = await this.require(sessionID)
    return this.scheduler.enqueue(session, { type: 'user', payload: { text, ...(metadata && { metadata }) }, delivery }).id
  }

  async synthetic(sessionID: string, input: Parameters<Sessions['synthetic']>[1]): Promise<string> {
    // `resume` is an option for the scheduler and is kept out of the payload.
    const { resume, ...payload } = input
    const session = await this.require(sessionID)
    return this.scheduler.enqueue(session, { type: 'synthetic', payload, delivery: 'steer' }, { resume }).id
  }

  async wait(sessionID: string, signal?: AbortSignal): Promise<SessionInfo> {
    // The session is loaded after the wait, so the answer shows the record as the wait left it.
    await this.scheduler.wait(sessionID, signal)
    return (await this.require(sessionID)).info
  }

  async interrupt(sessionID: string): Promise<void> {
    await this.scheduler.interrupt(await this.require(sessionID))
  }

  async emit<Type extends SessionEventType>(sessionID: string, type: Type, data: SessionEventData<Type>): Promise<string> {
    return (await this.require(sessionID)).emit(type, data)
  }

  environment(sessionID: string): Record<string, string> {
    // The empty object for an unknown session is not stored; adding to it sets nothing.
    return this.#environments.get(sessionID) ?? {}
  }

  setEnvironment(sessionID: string, variables: Record<string, string>): void {
    // Replaces the whole set instead of merging, and keeps the caller's object itself. Nothing
    // checks that the session exists; the entry goes when the session is removed.
    this.#environments.set(sessionID, variables)
  }

  async move(session: StoredSession, directory: string, delivery: 'steer' | 'queue'): Promise<void> {
    const location = await this.locations.locateExisting(directory)
    // Compares the directory as it was located, so a move to the present place ends without
    // reaching the scheduler.
    if (session.info.location.directory === location.directory) return
    await this.scheduler.move(session, placeOf(location), delivery)
    await session.flushed()
  }

  /** Deletes a session and everything below it, the children first. */
  async remove(session: StoredSession): Promise<void> {
    // Each session is interrupted before its children are looked up. With A above B above C, the
    // interrupts go A, B, C and the deletions C, B, A.
    await this.scheduler.interrupt(session)
    for (const child of this.book.records().filter((record) => record.parentID === session.id)) {
      const loaded = await this.book.load(child.id)
      // A child may have disappeared since the list was made; load then gives null and it is
      // passed over.
      if (loaded) await this.remove(loaded)
    }
    this.#environments.delete(session.id)
    await this.book.remove(session)
  }

  /** `before`: the fork ends in front of this message; null: it takes everything. */
  async fork(source: StoredSession, before: string | null): Promise<SessionInfo> {
    const { messages, entries } = source.state
    // With messages m1, m2, m3 and `before` m3, the end is 2 and m1 and m2 are copied. Naming m1
    // gives 0 and a fork without messages; an unknown id gives -1 and is refused below.
    const end = before === null ? messages.length : messages.findIndex((message) => message.id === before)
    const newest = messages.at(-1)
    if (end < 0) throw messageNotFound(source.id, before ?? '')
    // A fork of everything names the newest message in its boundary, so there has to be one.
    if (!newest) throw new ApiError('InvalidRequestError', 'A session without messages cannot be forked')

    const sessionID = newSessionId()
    const boundary: SessionForkBoundary =
      before === null ? { type: 'through', messageID: newest.id } : { type: 'before', messageID: before }
    // The new record has no parentID and names its source under `fork`. Since remove follows
    // parentID in the records, it is not followed from a source to its forks.
    const info = freshRecord(source.info, { id: sessionID, fork: { sessionID: source.id, boundary } })
    // Windows keep messages by their id, so the copies need their own.
    const copies = structuredClone(messages.slice(0, end)).map((message) => ({ ...message, id: ascendingId('msg') }))
    const begin = { sessionID, parentID: source.id, boundary }
    // The book writes the copied state to the log ahead of the event, so the new log does not
    // depend on that of the source.
    const session = this.book.create('session.forked', begin, { info, messages: copies, entries })
    await this.#closeCopied(session)
    await session.flushed()
    return session.info
  }

  async import(data: SessionTransferData, directory: string): Promise<SessionInfo> {
    const sessionID = checkedId(data.info.id)
    // An import keeps the id it came with, so unlike create it refuses one that is in use.
    if (this.book.record(sessionID)) throw new ApiError('ConflictError', `There is a session ${sessionID} already`, { resource: sessionID })
    const location = await this.locations.locateExisting(directory)
    // The parent is dropped, so the imported session stands on its own, and a staged revert does
    // not come along.
    const { parentID: _parent, revert: _revert, ...rest } = data.info
    // The located place is spread last and so wins over the one in the imported record.
    const info = { ...rest, ...placeOf(location) }
    const messages = data.messages.map((message) => (message.type === 'assistant' ? { ...message, snapshot: undefined } : message))
    const { projectID, agent, model, title, subpath } = info
    const session = this.book.create(
      'session.created',
      { sessionID, projectID, location: info.location, subpath, title, agent, model, ...this.#origin(sessionID) },
      { info, messages, entries: {} },
    )
    await this.#closeCopied(session)
    await session.flushed()
    return session.info
  }

  /**
   * The slug is the end of the id in lower case: "ses_01ABCDEFGH" gives "abcdefgh".
   */
  #origin(sessionID: string) {
    return { slug: sessionID.slice(-8).toLowerCase(), version: this.version }
  }

  /** A copy made in the middle of a run has nobody who would finish it. */
  async #closeCopied(session: StoredSession): Promise<void> {
    await closeOpenWork(session, { type: 'aborted', message: 'aborted' }, this.snapshots)
  }

  async #modelOf(agentID: string, directory: string): Promise<ModelRef> {
    const { catalog } = this.kernel()
    const agent = (await catalog.agents(directory)).find((entry) => entry.id === agentID)
    // An agent that is not found, or that names no model, gets the default model of the directory.
    return agent?.model ?? (await catalog.defaultModel(directory))
  }
}

function existing(session: StoredSession | null, sessionID: string): StoredSession {
  if (session) return session
  throw new ApiError('SessionNotFoundError', `There is no session ${sessionID}`, { sessionID })
}

/**
 * An id from outside becomes the name of the log file, so it is checked before the book creates
 * anything with it. It needs 1 to 120 characters after "ses".
 */
function checkedId(id: string): string {
  if (SessionBook.isValidId(id)) return id
  throw new ApiError('InvalidRequestError', 'A session id begins with "ses" and has only letters, digits, "_" and "-"', { field: 'id' })
}

/** The record of a new session that works in the same place with the same choices. */
function freshRecord(source: SessionInfo, own: Pick<SessionInfo, 'id' | 'fork'>): SessionInfo {
  const now = Date.now()
  const { projectID, location, subpath, agent, model } = source
  // An old suffix is taken off first, so both "Plan" and "Plan (fork)" become "Plan (fork)". A
  // missing or empty title stays out of the record.
  const title = source.title && `${source.title.replace(/ \(fork\)$/, '')} (fork)`
  // Cost and tokens start from nothing although messages are copied, so what the source has used
  // is not carried into the fork's record.
  return {
    projectID,
    location,
    cost: 0,
    tokens: noTokens,
    time: { created: now, updated: now },
    ...(subpath && { subpath }),
    ...(agent && { agent }),
    ...(model && { model }),
    ...(title && { title }),
    ...own,
  }
}
