import { useMemo } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/global-sessions'
import { SessionActivityIndicator, type SessionActivityMark } from '../../sessions/session-activity-indicator'
import { resolveSessionDirectory } from '../../sessions/session-records'
import { useAiRenamePending } from '../../sessions/session-title'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { useSessionUnreadCount } from '../../sync/session-notification-store'
import { usePendingRequestFlags, useSessionBusy } from '../../sync/sync-hooks'
import { Icon } from '../../ui/icon'
import { useSessionMoving } from './move-session-tree'

export type SessionStatus = {
  /** The one thing to notice first. */
  mark: SessionActivityMark | 'moving' | 'renaming' | null
  isCurrent: boolean
  isWorking: boolean
  hasPermission: boolean
  hasForm: boolean
}

/** The session and all below it, as one text: it compares by value. */
function useFamilyIds(sessionId: string, withDescendants: boolean): string {
  return useGlobalSessions(({ structure }) => {
    if (!withDescendants || !structure.activeChildrenByParentId.has(sessionId)) return sessionId
    const family = new Set([sessionId])
    for (const id of family) for (const child of structure.activeChildrenByParentId.get(id) ?? []) family.add(child)
    return [...family].join(' ')
  })
}

/** `withDescendants`: what its sub-sessions ask counts as its own, because they don't show themselves. */
export function useSessionStatusMarks(session: SessionRecord, withDescendants = true): SessionStatus {
  const { id, parentID } = session
  const directory = resolveSessionDirectory(session)
  const familyIds = useFamilyIds(id, withDescendants)
  const scopes = useMemo(() => [{ directory: directory ?? '', sessionIDs: familyIds.split(' ') }], [directory, familyIds])
  const { hasPermission, hasForm } = usePendingRequestFlags(scopes)
  const isCurrent = useSessionUiStore((state) => state.currentSessionId === id)
  const isWorking = useSessionBusy(id)
  const countsUnread = useUIStore((state) => !parentID || state.notifyOnSubtasks)
  const marks = [
    ['renaming', useAiRenamePending(id, directory)],
    ['moving', useSessionMoving(id)],
    ['asking', hasPermission || hasForm],
    ['running', isWorking],
    ['unread', useSessionUnreadCount(id) > 0 && countsUnread && !isCurrent],
  ] as const
  return { mark: marks.find(([, holds]) => holds)?.[0] ?? null, isCurrent, isWorking, hasPermission, hasForm }
}

export function StatusGlyph({ mark, className }: { mark: SessionStatus['mark']; className?: string }) {
  const { t } = useI18n()
  if (mark !== 'moving' && mark !== 'renaming') return mark && <SessionActivityIndicator state={mark} className={className} />
  const label = t(mark === 'moving' ? 'sessions.sidebar.session.status.movingToWorktree' : 'sessions.aiRename.generating')
  return (
    <span title={label} className={className}>
      <Icon name="loader-4" aria-label={label} className="size-3.5 animate-spin" />
    </span>
  )
}

/** The browser's own tooltip does for these: there are hundreds of them in a list. */
export function Mark({ icon, label, className }: { icon: 'shield' | 'question' | 'pushpin' | 'check'; label: string; className?: string }) {
  return (
    <span title={label} className={className}>
      <Icon name={icon} aria-label={label} className="size-3.5" />
    </span>
  )
}

export function RequestBadges({ status }: { status: SessionStatus }) {
  const { t } = useI18n()
  return (
    <>
      {status.hasPermission && (
        <Mark icon="shield" label={t('sessions.sidebar.session.status.permissionRequired')} className="text-error" />
      )}
      {status.hasForm && <Mark icon="question" label={t('sessions.sidebar.session.status.questionPending')} className="text-info" />}
    </>
  )
}
