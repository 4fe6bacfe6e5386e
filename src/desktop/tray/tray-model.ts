/*
 * Turns plain facts about sessions, requests and news into the model that the shell shows; nothing
 * is read from a store here. Sessions are joined with their subagents into families, ranked and
 * cut to ten, while approvals are listed for whichever session asked. A permission can be answered
 * in the menu only if its text fits there whole; otherwise it becomes a "form" with a shortened
 * label. The translations are taken at the time of the call.
 */
import { describeRequest } from '../../chat/requests/permissions/permission-details'
import {
  actionOf,
  alwaysAllowPatterns,
  listUnseenAlways,
  offersAlwaysReply,
  shellActions,
  summarizePermission,
} from '../../chat/requests/permissions/permission-summary'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import type { PermissionRequest, SessionRecord, SessionStatus } from '../../runtime/opencode/records'
import type { PendingRequestsState } from '../../sync/requests/pending-requests-store'

// What the desktop shell shows beside the clock, where the user sees it also with every window closed.

type TraySession = {
  id: string
  title: string
  /**
   * Of the session and its subagents together: busy before retry, retry before idle.
   */
  status: 'busy' | 'retry' | 'idle'
  branch: string
  /**
   * Added up over the session and its subagents, whatever the setting for the badge says.
   */
  unseen: number
  hasError: boolean
  directory: string
  subtitle: string
}

type TrayApproval = {
  /** "form": it can only be answered in a window. */
  kind: 'permission' | 'form'
  id: string
  /**
   * The session that asked, which may be a subagent that has no entry among the sessions.
   */
  sessionId: string
  sessionTitle: string
  label: string
  directory: string
  /**
   * Whether "always" may be chosen. The feed checks it again when the reply comes.
   */
  canSave: boolean
}

export type TrayModel = {
  sessions: TraySession[]
  approvals: TrayApproval[]
  instanceName: string
  usage: { mode: 'usage' | 'remaining'; groups: { provider: string; rows: { label: string; value: string }[]; status: string | null }[] }
  /**
   * How many sessions without a parent have news, not how much news there is.
   */
  dockBadgeCount: number
}

/**
 * Both the state before anything is offered and what a window sends when it leaves.
 */
export const emptyTray: TrayModel = {
  sessions: [],
  approvals: [],
  instanceName: '',
  usage: { mode: 'usage', groups: [] },
  dockBadgeCount: 0,
}

export type TrayFacts = {
  sessions: readonly SessionRecord[]
  /**
   * Undefined counts as idle.
   */
  statusOf(sessionId: string): SessionStatus['type'] | undefined
  requests: PendingRequestsState['bySession']
  unseen: { unseenCount: Readonly<Record<string, number>>; unseenHasError: Readonly<Record<string, true>> }
  placeOf(session: SessionRecord): { directory: string; label: string; branch: string }
  hasBadge: boolean
  /** What subagents report counts as news, too. */
  countsSubagents: boolean
  instanceName: string
  usage: TrayModel['usage']
}

/**
 * Limits the sessions only. Approvals are listed in full, since somebody waits for them.
 */
const mostSessions = 10
/** A menu shows one line, and nobody should allow what they can't read to its end. */
const longestLabel = 80

export function buildTrayModel(facts: TrayFacts): TrayModel {
  const { sessions, statusOf, requests, unseen, placeOf, hasBadge, countsSubagents, instanceName, usage } = facts
  const children = new Map<string, SessionRecord[]>()
  for (const session of sessions) {
    // Lists direct children only. `familyOf` finds the deeper ones.
    if (session.parentID) children.set(session.parentID, [...(children.get(session.parentID) ?? []), session])
  }
  const titles = new Map(sessions.map(({ id, title }) => [id, title?.trim() ?? '']))

  const familyOf = (id: string): string[] => {
    // A set takes in a member once, so the walk ends even if parents form a circle.
    const family = new Set([id])
    // Grows while it is walked.
    for (const member of family) for (const child of children.get(member) ?? []) family.add(child.id)
    return [...family]
  }
  const countOf = (ids: readonly string[]) => ids.reduce((sum, id) => sum + (unseen.unseenCount[id] ?? 0), 0)
  const roots = sessions
    .filter(({ parentID }) => !parentID)
    .map((session) => {
      const family = familyOf(session.id)
      const statuses = family.map(statusOf)
      const status = statuses.includes('busy') ? ('busy' as const) : statuses.includes('retry') ? ('retry' as const) : ('idle' as const)
      return { session, family, status, isWaiting: family.some((id) => requests.has(id)) }
    })
  // Waiting for the user comes before working, and working before idle. Within a rank the session
  // updated last comes first.
  const rank = ({ isWaiting, status }: (typeof roots)[number]) => (isWaiting ? 0 : status !== 'idle' ? 1 : 2)
  const shown = roots
    .toSorted((one, other) => rank(one) - rank(other) || other.session.time.updated - one.session.time.updated)
    .slice(0, mostSessions)

  // The place is looked up only for the sessions that are shown, but the badge counts over all
  // roots, also those past the tenth.
  return {
    instanceName,
    usage,
    sessions: shown.map(({ session, family, status }) => {
      const { directory, label, branch } = placeOf(session)
      return {
        id: session.id,
        title: titles.get(session.id) || translateNow('sessions.sidebar.session.untitled'),
        status,
        branch,
        unseen: countOf(family),
        hasError: family.some((id) => unseen.unseenHasError[id]),
        directory,
        subtitle: [label, branch].filter(Boolean).join(' · '),
      }
    }),
    approvals: [...requests].flatMap(([sessionId, { directory, permissions, forms, pages }]) => {
      const place = { sessionId, sessionTitle: titles.get(sessionId) ?? '', directory }
      // Forms and pages need more than a yes or no, so the menu gives only their title, or a
      // general text if that is missing.
      const onlyShown = (id: string, title: string | undefined) => ({
        kind: 'form' as const,
        id,
        ...place,
        label: shorten(title || translateNow('sessions.sidebar.session.status.question')),
        canSave: false,
      })
      return [
        ...permissions.map((request) => ({ ...describePermission(request, directory), ...place })),
        ...forms.map(({ id, title }) => onlyShown(id, title)),
        ...pages.map(({ id, title }) => onlyShown(id, title)),
      ]
    }),
    dockBadgeCount: hasBadge ? roots.filter(({ session, family }) => countOf(countsSubagents ? family : [session.id]) > 0).length : 0,
  }
}

/** The menu has no room to say what "always" would allow besides, so there that covers no more than what is asked. */
function describePermission(request: PermissionRequest, directory: string): Pick<TrayApproval, 'kind' | 'id' | 'label' | 'canSave'> {
  const { id, resources, save } = request
  const action = actionOf(request)
  // Only for shell actions: elsewhere the folder may be the very thing that is asked for.
  const metadata = shellActions.includes(action.toLowerCase()) ? withoutFolder(request.metadata, directory) : (request.metadata ?? {})
  // The agent's own words would read like a part of what is asked.
  const asked = { ...request, metadata, message: undefined }
  // Paths are passed through as they are, so the label doesn't shorten them.
  const text = [action, describeRequest(asked, summarizePermission(action, resources, metadata), (path) => path)].filter(Boolean).join(': ')
  // Checked on the text before it is shortened. Besides line breaks this catches invisible
  // characters, such as those that turn the direction of writing and could make a command look
  // like another.
  const isReadable = text.length <= longestLabel && !/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u.test(text)
  // With "git status" asked, a saved "git status" covers no more, but "git *" does.
  const coversMore = listUnseenAlways(request).length > 0 || alwaysAllowPatterns(request).some((pattern) => !resources.includes(pattern))
  return {
    kind: isReadable ? 'permission' : 'form',
    id,
    label: shorten(text),
    canSave: isReadable && offersAlwaysReply(save) && !coversMore,
  }
}

/** Commands mostly run where the session works. Only another folder is news. */
function withoutFolder(metadata: PermissionRequest['metadata'] = {}, directory: string): NonNullable<PermissionRequest['metadata']> {
  // Normalized on both sides, so "/shop/" is the same folder as "/shop".
  const isFolder = (value: unknown) => typeof value === 'string' && normalizePath(value) === normalizePath(directory)
  // Goes by the value, whatever the key is called.
  return Object.fromEntries(Object.entries(metadata).filter(([, value]) => !isFolder(value)))
}

function shorten(text: string): string {
  // A run of blanks, line breaks or invisible characters becomes one space, so the label stays on
  // one line.
  const line = text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\s]+/gu, ' ').trim()
  // One character is given up for the ellipsis: of 112 characters 79 stay, and the result has 80.
  return line.length > longestLabel ? `${line.slice(0, longestLabel - 1)}…` : line
}
