/*
 * Turns the events the server raises itself into the application's own event union, one event in
 * and at most one out. Session changes become small patches holding only the changed field, while
 * the other known kinds keep their properties object and just get a new type name. Statuses take a
 * stricter path through `translateStatus`, which drops reports it can't complete.
 */
import type { ServerEvents } from '../../../contract/opencode'
import type { OpenCodeEvent } from '../events'

/**
 * One union member per key of `ServerEvents`, so that switching on `type` also narrows
 * `properties` in each case.
 */
type ServerEvent = { [Type in keyof ServerEvents]: { type: Type; properties: ServerEvents[Type] } }[keyof ServerEvents]

/** The server's own events in the form of OpenCode's. Null: nothing of that kind, or it says too little. */
export function translateAppStreamEvent(event: ServerEvent): OpenCodeEvent | null {
  switch (event.type) {
    case 'morvalen:session-status':
      return translateStatus(event.properties)
    case 'morvalen:session-archived': {
      const { sessionID, archivedAt: archived } = event.properties
      return { type: 'session.patched', properties: { sessionID, patch: { time: { archived } } } }
    }
    case 'morvalen:session-metadata': {
      const { sessionID, metadata } = event.properties
      return { type: 'session.patched', properties: { sessionID, patch: { metadata } } }
    }
    case 'morvalen:opencode-away':
      return { type: 'morvalen.opencode-away', properties: event.properties }
    case 'morvalen:notification':
      return { type: 'morvalen.notification', properties: event.properties }
    case 'morvalen:permission-auto-accept.updated':
      return { type: 'morvalen.permission-auto-accept', properties: event.properties }
    case 'morvalen:permission-auto-accept.left-for-user':
      return { type: 'morvalen.permission-left-for-user', properties: event.properties }
    case 'morvalen:page-waiting':
      return { type: 'morvalen.page-waiting', properties: event.properties }
    case 'morvalen:page-settled':
      return { type: 'morvalen.page-settled', properties: event.properties }
    default:
      return null
  }
}

function translateStatus(change: ServerEvents['morvalen:session-status']): OpenCodeEvent | null {
  const { sessionID } = change
  // Without a session id there is nothing to attach the status to.
  if (!sessionID) return null
  if (change.status !== 'retry') return { type: 'session.status', properties: { sessionID, status: { type: change.status } } }
  const { attempt, message, next } = change.metadata ?? {}
  // Compared with undefined, not by truthiness: an `attempt` of 0 or an empty `message` still
  // passes. Absent metadata leaves all three undefined and ends here.
  if (attempt === undefined || message === undefined || next === undefined) return null
  return { type: 'session.status', properties: { sessionID, status: { type: 'retry', attempt, message, next } } }
}
