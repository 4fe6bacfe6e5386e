import type { SessionRecord } from '../../runtime/opencode/records'
import { groupBy } from '../../lib/collections'
import { useGlobalSessions } from '../lists/global-sessions'
import { type MultiRunMembership, readMultiRunMembership, runGroupNumber } from './membership'

export type MultiRunMember = { sessionId: string; session: SessionRecord; membership: MultiRunMembership }

export type MultiRunGroup = {
  key: string
  title: string
  groupSlug: string
  /** By prompt, then in the order in which they were asked for. */
  lanes: readonly MultiRunMember[]
  /** The newest first. */
  fusions: readonly MultiRunMember[]
  /** Fusions come first. */
  memberIds: readonly string[]
  /** A variant for each prompt; undefined where there is only one. */
  variants: readonly (string | undefined)[]
  autoFusion: MultiRunMembership['autoFusion']
}

export type MultiRunIndex = {
  /** Also those of which only one session is left. */
  groups: ReadonlyMap<string, MultiRunGroup>
  /** By session, for all that have company. */
  runKeyBySessionId: ReadonlyMap<string, string>
}

/** Archived sessions and those that work for another one count for nothing. */
function findMembers(sessions: readonly SessionRecord[]): MultiRunMember[] {
  const members = new Map<string, MultiRunMember>()
  for (const session of sessions) {
    if (session.parentID || session.time.archived || members.has(session.id)) continue
    const membership = readMultiRunMembership(session)
    if (membership) members.set(session.id, { sessionId: session.id, session, membership })
  }
  return [...members.values()]
}

function indexMembers(members: readonly MultiRunMember[]): MultiRunIndex {
  const groups = new Map<string, MultiRunGroup>()
  const runKeyBySessionId = new Map<string, string>()
  for (const [key, ofGroup] of groupBy(members, ({ membership }) => membership.group.id)) {
    groups.set(key, describeGroup(key, ofGroup))
    if (ofGroup.length > 1) for (const { sessionId } of ofGroup) runKeyBySessionId.set(sessionId, key)
  }
  return { groups, runKeyBySessionId }
}

/** The one asked for first comes first, whichever worktree was ready sooner: ids of sessions sort from the newest to the oldest. */
export const compareByWish = (oneId: string, otherId: string) => (oneId > otherId ? -1 : 1)

function describeGroup(key: string, members: readonly MultiRunMember[]): MultiRunGroup {
  const createdAt = ({ session }: MultiRunMember) => session.time.created
  const byId = (one: MultiRunMember, other: MultiRunMember) => (one.sessionId < other.sessionId ? -1 : 1)
  const promptOf = ({ membership }: MultiRunMember) => runGroupNumber(membership.runGroup)
  const lanes = members
    .filter(({ membership }) => membership.role === 'run')
    .toSorted((one, other) => {
      return promptOf(one) - promptOf(other) || compareByWish(one.sessionId, other.sessionId)
    })
  const fusions = members
    .filter(({ membership }) => membership.role === 'fusion')
    .toSorted((one, other) => {
      return createdAt(other) - createdAt(one) || byId(one, other)
    })
  const all = [...fusions, ...lanes]
  const { groupSlug } = members[0]!.membership
  return {
    key,
    groupSlug,
    lanes,
    fusions,
    title: all.find(({ membership }) => membership.title)?.membership.title ?? groupSlug,
    memberIds: all.map(({ sessionId }) => sessionId),
    variants: [...new Set(lanes.map(({ membership }) => membership.runGroup))],
    autoFusion: lanes.find(({ membership }) => membership.autoFusion)?.membership.autoFusion,
  }
}

/** One index for all who ask. It stays the same object until one of its sessions changes. */
let held: { sessions: readonly SessionRecord[]; members: readonly MultiRunMember[]; index: MultiRunIndex } = {
  sessions: [],
  members: [],
  index: { groups: new Map(), runKeyBySessionId: new Map() },
}

function readIndex(sessions: readonly SessionRecord[]): MultiRunIndex {
  if (sessions === held.sessions) return held.index
  const members = findMembers(sessions)
  const isSame = members.length === held.members.length && members.every(({ session }, place) => session === held.members[place]!.session)
  held = isSame ? { ...held, sessions } : { sessions, members, index: indexMembers(members) }
  return held.index
}

export function getMultiRunIndex(): MultiRunIndex {
  return readIndex(useGlobalSessions.getState().activeSessions)
}

export function useMultiRunIndex(): MultiRunIndex {
  return useGlobalSessions(({ activeSessions }) => readIndex(activeSessions))
}
