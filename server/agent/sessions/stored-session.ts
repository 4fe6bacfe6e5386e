import type { JsonValue, SessionInfo, SessionMessageInfo } from '@opencode/client'
import { rm } from 'node:fs/promises'
import type { EventHub, WireEvent } from '../events/event-hub'
import { ascendingId } from '../ids'
import type { SessionEventData, SessionEventType } from '../kernel'
import { findProjectRoot } from '../projects/project-root'
import { cutTornLine, type LogFile, readLogFile } from './log-file'
import { noTokens, projectEvent } from './project-event'
import { durableVersion } from './session-events'
import { newSessionState, type SessionState } from './session-state'

export type SessionCopy = { info: SessionInfo; messages: SessionMessageInfo[]; entries: Record<string, JsonValue> }

/** Lines of a log that are no events: what a fork or an import began with, and the instruction entries. */
export type OwnLine = ({ own: 'copy' } & SessionCopy) | { own: 'entries'; entries: Record<string, JsonValue> }

/** One session in memory: its state, its log and the way in for new events. */
export class StoredSession {
  constructor(
    readonly id: string,
    readonly state: SessionState,
    readonly log: LogFile,
    private nextSeq: number,
    private readonly hub: EventHub,
    private readonly onChange: (session: StoredSession) => void,
  ) {}

  get info(): SessionInfo {
    return this.state.info
  }

  /** Appends an event (a live one only travels), projects and publishes it. Answers its id. */
  emit<Type extends SessionEventType>(type: Type, data: SessionEventData<Type>, eventID = ascendingId('evt')): string {
    const version = durableVersion(type)
    const event: WireEvent = { id: eventID, created: Date.now(), type, data: { sessionID: this.id, ...data } }
    if (version !== null) event.durable = { aggregateID: this.id, seq: this.nextSeq++, version }
    projectEvent(this.state, event)
    event.location = this.info.location
    if (version !== null) {
      this.log.append(event)
      this.onChange(this)
    }
    this.hub.publish(event)
    return eventID
  }

  setEntries(entries: Record<string, JsonValue>): void {
    this.state.entries = entries
    this.log.append({ own: 'entries', entries } satisfies OwnLine)
    this.onChange(this)
  }

  /** Resolves when everything said so far is on disk. Answers that confirm something wait for it. */
  flushed(): Promise<void> {
    return this.log.flushed()
  }
}

/** Reads a session's log. Null: there is nothing usable in it. `known` is what else is known of the session. */
export async function replayLog(path: string, known?: SessionInfo): Promise<{ state: SessionState; nextSeq: number; size: number } | null> {
  let state: SessionState | null = null
  let nextSeq = 0
  let isDeleted = false
  const take = (value: object) => {
    const line = readLine(value)
    if ('own' in line) {
      state = applyOwnLine(state, line)
      return
    }
    // After a write that failed half way the same lines come twice.
    if (!line.durable || line.durable.seq < nextSeq) return
    nextSeq = line.durable.seq + 1
    isDeleted ||= line.type === 'session.deleted'
    if (!state && line.type !== 'session.created') state = stateWithoutBeginning(line, known)
    state = projectEvent(state, line)
  }
  const size = await readLogFile(path, (value) => {
    try {
      take(value)
    } catch {
      // One line that makes no sense is no reason to lose all others.
    }
  })
  if (isDeleted) {
    await rm(path, { force: true })
    return null
  }
  await cutTornLine(path, size)
  // A disk that failed may leave nothing but zeros. Then the session is at least still there.
  if (!state) console.error(`Nothing in the log ${path} can be read`)
  const found = (state ?? (known && newSessionState(known)) ?? null) as SessionState | null
  if (found?.info.projectID === '') {
    found.info = { ...found.info, projectID: (await findProjectRoot(found.info.location.directory)).id }
  }
  return found && { state: found, nextSeq, size }
}

/** Logs of before 2.3.0 only have the time of a step's first event, not that of its request. */
function readLine(value: object): OwnLine | WireEvent {
  const line = value as OwnLine | WireEvent
  if ('own' in line || line.type !== 'session.step.started' || 'started' in line.data) return line
  return { ...line, data: { ...line.data, started: line.created } }
}

/** The line that told of the session's beginning is damaged. What was said in it is still there. */
function stateWithoutBeginning({ created, location, data }: WireEvent, known: SessionInfo | undefined): SessionState | null {
  const place = location ?? known?.location
  const { sessionID } = data as { sessionID?: string }
  if (!place || !sessionID) return null
  const { projectID = '', title, agent, model, parentID, subpath } = known ?? {}
  const info: SessionInfo = { id: sessionID, projectID, location: place, cost: 0, tokens: noTokens, time: { created, updated: created } }
  return newSessionState({
    ...info,
    ...(title && { title }),
    ...(agent && { agent }),
    ...(model && { model }),
    ...(parentID && { parentID }),
    ...(subpath && { subpath }),
  })
}

export function applyOwnLine(state: SessionState | null, line: OwnLine): SessionState | null {
  if (line.own === 'copy') return { ...newSessionState(line.info), messages: line.messages, entries: line.entries }
  if (state) state.entries = line.entries
  return state
}

/** The kept events of a session, oldest first. */
export async function readSessionEvents(session: StoredSession): Promise<WireEvent[]> {
  await session.flushed()
  const events: WireEvent[] = []
  await readLogFile(session.log.path, (value) => {
    const line = readLine(value)
    if (!('own' in line)) events.push(line)
  })
  return events
}
