/*
 * Condenses the records of a network journal into rows for display and words their times. Records
 * that share reason and host become one row with a count and the latest time.
 */
import type { NetworkJournal } from '../../contract/spaces'
import { formatDate } from '../../i18n/format-date'

type NetworkRecord = NetworkJournal['records'][number]

const reasons = {
  'not-on-allowlist': 'notOnList',
  'blocked-address': 'privateAddress',
  unresolved: 'unresolved',
  'not-a-name': 'addressNotName',
  port: 'port',
  'too-many-connections': 'tooMany',
} as const
export type DenyReason = (typeof reasons)[keyof typeof reasons] | 'other'

export type BlockedConnection = Pick<NetworkRecord, 'host' | 'port'> & { reason: DenyReason; count: number; last: string }

/** Refusals that are alike as one, the newest first. */
export function groupBlockedConnections(records: readonly NetworkRecord[]): BlockedConnection[] {
  const groups = new Map<string, BlockedConnection>()
  for (const { host, port, decision, at } of records) {
    // A decision that is not in the table becomes 'other'.
    const reason = reasons[decision.replace('deny:', '') as keyof typeof reasons] ?? 'other'
    // The port separates rows only if it was the reason. One host refused at 80 and 443 for not
    // being on the list is one row with count 2, showing the first port.
    const key = `${reason} ${host} ${reason === 'port' ? port : ''}`
    const group = groups.get(key) ?? { host, port, reason, count: 0, last: at }
    // Times are compared as text, so they must share one sortable format.
    groups.set(key, { ...group, count: group.count + 1, last: at > group.last ? at : group.last })
  }
  return [...groups.values()].sort((one, other) => other.last.localeCompare(one.last))
}

/** The time with its day, unless that is today. */
export function formatJournalTime(text: string): string {
  const time = new Date(text)
  const isToday = time.toDateString() === new Date().toDateString()
  return formatDate(time, isToday ? { timeStyle: 'short' } : { dateStyle: 'medium', timeStyle: 'short' })
}
