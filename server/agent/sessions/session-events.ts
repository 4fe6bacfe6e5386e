/*
 * Tells which session events count as durable and with what version number. The table is typed
 * against the client's own event types, and durableVersion is the single way to read it from
 * outside.
 */
import type { SessionEventDurable } from '@opencode/client'
import type { SessionEventType } from '../kernel'

/**
 * Ties each event type to the exact version number in the client's type, so a wrong number or an
 * unknown key fails to compile. Keys are optional, so a forgotten event compiles and comes out as
 * null.
 */
type DurableVersions = { [Event in SessionEventDurable as Event['type']]?: Event['durable']['version'] }

/** The session events that are kept, with the version of their form. All others travel live only, or are never sent here. */
const versions: DurableVersions = {
  'session.created': 1,
  'session.agent.selected': 1,
  'session.model.selected': 1,
  'session.moved': 1,
  'session.renamed': 1,
  'session.viewed': 1,
  'session.usage.recorded': 1,
  'session.deleted': 2,
  'session.forked': 2,
  'session.inbox.delivered': 1,
  'session.inbox.enqueued': 1,
  'session.inbox.cancelled': 1,
  'session.execution.started': 1,
  'session.execution.succeeded': 1,
  'session.execution.failed': 1,
  'session.execution.interrupted': 1,
  'session.instructions.updated': 2,
  'session.synthetic': 1,
  'session.shell.started': 1,
  'session.shell.ended': 1,
  'session.step.started': 1,
  'session.step.ended': 1,
  'session.step.failed': 1,
  'session.text.started': 1,
  'session.text.ended': 1,
  'session.reasoning.started': 1,
  'session.reasoning.ended': 1,
  'session.tool.input.started': 1,
  'session.tool.input.ended': 1,
  'session.tool.called': 1,
  'session.tool.success': 2,
  'session.tool.failed': 2,
  'session.retry.scheduled': 1,
  'session.compaction.started': 1,
  'session.compaction.ended': 1,
  'session.compaction.failed': 1,
  'session.revert.staged': 1,
  'session.revert.cleared': 1,
  'session.revert.committed': 1,
}

export function durableVersion(type: SessionEventType): number | null {
  // The cast lets types without an entry be looked up: "session.tool.success" gives 2, a type not
  // in the table gives null.
  return (versions as Partial<Record<SessionEventType, number>>)[type] ?? null
}
