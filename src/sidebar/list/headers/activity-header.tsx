/*
 * Draws the header of one activity section from its row: icon, title, count, and for the chats a
 * button that starts a new one. Clicks go to `toggleRow`, and a section that is forced open is
 * drawn without its chevron.
 */
import { memo } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { IconButton } from '../../../ui/icon-button'
import { Icon, type IconName } from '../../../ui/icons/icon'
import type { ActivityKey } from '../../model/sidebar-group'
import type { ActivityRow } from '../../model/sidebar-row'
import { openChatDraft, toggleRow } from '../sidebar-actions'
import { HeaderButton, HeaderCount, HeaderRow } from './header-parts'

/**
 * The `Record` type demands an icon for each key, so a new activity doesn't compile without one.
 */
const icons: Record<ActivityKey, IconName> = { chats: 'chat-3', pinned: 'pushpin-2', work: 'eye' }

/** Heads the chats, the pinned sessions, or those in progress. */
export const ActivitySectionHeader = memo(function ActivitySectionHeader({ row }: { row: ActivityRow }) {
  const { t } = useI18n()
  // A `count` of null draws neither text nor number, 0 draws the empty text while `HeaderCount`
  // stays blank, and 3 draws the number.
  const { activityKey, count, collapsed, forceExpanded } = row
  const actions = activityKey === 'chats' && (
    <IconButton icon="add" label={t('sessions.sidebar.activity.newChat')} className="mv-row-action" onClick={() => openChatDraft()} />
  )
  return (
    <HeaderRow data-sidebar-sticky-header actions={actions} className="font-medium text-muted-foreground">
      <HeaderButton
        glyph={<Icon name={icons[activityKey]} className="size-3.5" />}
        collapsed={forceExpanded ? undefined : collapsed}
        aria-disabled={forceExpanded || undefined}
        onClick={() => toggleRow(row)}
      >
        <span className="truncate">{t(`sessions.sidebar.activity.${activityKey}`)}</span>
        {count === 0 && (
          <span className="mv-row-marks ms-auto text-micro font-normal text-faint-foreground">
            {t('sessions.sidebar.activity.chatsEmpty')}
          </span>
        )}
        {/* During a search it would be taken for the number of matches. */}
        {count !== null && !forceExpanded && <HeaderCount count={count} />}
      </HeaderButton>
    </HeaderRow>
  )
})
