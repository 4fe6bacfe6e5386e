/*
 * Draws the small text rows between the sessions: the control that shows more or fewer of them,
 * and the line that tells how a group's loading stands. Both start their text at the indent of the
 * session titles, and mark their buttons as the row's main target for the focus. The control has
 * no click handler of its own, while the status row does its own retrying and asks for folder
 * access itself.
 */
import { memo } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { pickDesktopDirectory } from '../../runtime/desktop-bridge'
import { reloadSessions } from '../../sessions/lists/load-sessions'
import { useSyncContext } from '../../sync/sync-context'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import { rowIndent, type ShowControlRow, type StatusRow } from '../model/sidebar-row'
import { HiddenActivity } from './headers/collapsed-activity-icon'

/** Text begins where the titles of sessions do. */
export const textIndent = (depth: number) => ({ paddingInlineStart: 32 + rowIndent(depth) })

/** The list answers its press: it knows where the focus goes then. */
export const ShowControl = memo(function ShowControl({ row }: { row: ShowControlRow }) {
  const { t } = useI18n()
  const { control, increment, hiddenCount, hiddenNodes, depth } = row
  // The label never promises more than is hidden: with a step of 10 and 4 hidden sessions it says
  // 4.
  const count = Math.min(increment, hiddenCount)
  return (
    <button
      type="button"
      data-row-main
      className={
        'flex h-7 w-full items-center gap-1.5 rounded-md text-meta text-muted-foreground -outline-offset-2 ' +
        'hover:bg-hover hover:text-foreground active:bg-active pointer-coarse:h-touch'
      }
      style={textIndent(depth)}
    >
      {t(`sessions.sidebar.group.${control === 'more' ? 'showMore' : 'showFewer'}`, { count })}
      <HiddenActivity nodes={hiddenNodes} />
    </button>
  )
})

/**
 * The values are the last part of a translation key. They are kept as literal types, so the key
 * put together from them can be checked; a further state needs an entry here.
 */
const statusTexts = {
  ready: 'loadingSessions',
  loading: 'loadingSessions',
  'load-failed': 'loadFailed',
  'initialization-failed': 'initializationFailed',
  'permission-denied': 'permissionDenied',
} as const

/** Says that a group's sessions are on their way, or why they did not come. */
export const GroupStatusRow = memo(function GroupStatusRow({ row: { status, group, depth } }: { row: StatusRow }) {
  const { t } = useI18n()
  const { childStores } = useSyncContext()
  const { state, directory } = status
  const retry = () => {
    // Without a directory there is no single folder to load, so all sessions are loaded again.
    // Otherwise only this folder's loading is requested, with force set and with a reason that
    // tells the main group from a worktree.
    if (!directory) return reloadSessions()
    const reason = group.isMain ? 'project-expanded' : 'worktree-expanded'
    childStores.requestBootstrap({ directory, priority: 'expanded', reason, force: true })
  }
  // The picker starts at the group's folder if there is one. Loading is tried again only after a
  // successful choice; a cancelled one leaves the row as it is.
  const grantAccess = async () => (await pickDesktopDirectory(t('common.pick.folder'), directory ?? undefined)).success && retry()
  return (
    <div className="flex min-h-7 flex-wrap items-center gap-x-2 py-1.5 pe-2 text-meta text-muted-foreground" style={textIndent(depth)}>
      {state === 'loading' && <Spinner className="size-3" />}
      <span>{t(`sessions.sidebar.group.empty.${statusTexts[state]}`)}</span>
      {status.canGrantAccess && (
        <LinkButton data-row-main onClick={grantAccess}>
          {t('sessions.sidebar.group.empty.grantAccess')}
        </LinkButton>
      )}
      {state !== 'loading' && (
        <LinkButton data-row-main onClick={retry}>
          {t('common.tryAgain')}
        </LinkButton>
      )}
    </div>
  )
})
