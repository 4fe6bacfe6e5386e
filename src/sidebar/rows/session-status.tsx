import { useI18n } from '../../i18n/i18n-provider'
import { SessionActivityIndicator } from '../../sessions/lists/session-activity-indicator'
import { Icon, type IconName } from '../../ui/icons/icon'
import type { SessionStatus } from './row-state'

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
export function Mark({ icon, label, className }: { icon: IconName; label: string; className?: string }) {
  return (
    <span title={label} className={className}>
      <Icon name={icon} aria-label={label} className="size-3.5" />
    </span>
  )
}

/** What the agent waits for, in a word. */
export function RequestLabel({ status: { hasPermission, hasForm } }: { status: SessionStatus }) {
  const { t } = useI18n()
  if (!hasPermission && !hasForm) return null
  const label = t(`sessions.sidebar.session.status.${hasPermission ? 'permissionRequired' : 'questionPending'}`)
  return (
    // In large text on a phone the title needs the room; the mark before it shows the same.
    <span role="img" aria-label={label} title={label} className="mv-row-call font-medium text-warning @max-[12rem]:sr-only">
      {t(`sessions.sidebar.session.status.${hasPermission ? 'permission' : 'question'}`)}
    </span>
  )
}
