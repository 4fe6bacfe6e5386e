import { memo, useId, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { countStreamMetric } from '../../lib/stream-metrics'
import { isVSCodeWebView } from '../../runtime/platform'
import { useSidebarSelectionStore } from '../../sessions/sidebar-selection-store'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icon'
import { highlightSearchMatch } from '../../ui/search-highlight'
import { expansionKey, isNestingContext, isTwoLineContext, rowIndent, type SessionRow } from '../model/sidebar-row'
import { useSidebarOptions } from '../sidebar-options'
import {
  clearSessionRename, startSessionRename, toggleParent, useNormalizedSearchQuery, useSidebarViewStore,
} from '../sidebar-view-store'
import { ownEvents, placeOfContextMenu } from './action-menu'
import { HoverCard } from './hover-card'
import { RenameField } from './rename-field'
import { RowActions } from './row-actions'
import { RowMarks, SecondLine } from './row-content'
import { useRowFocus } from './row-focus'
import './rows.css'
import { renameSession, useShownTitle } from './session-actions'
import { StatusGlyph, useSessionStatusMarks, type SessionStatus } from './session-status'
import { useSidebarMenuState } from './use-menu-state'
import { useRowGestures } from './use-row-gestures'

/** The row of a session. It reads single values from the stores, and so is drawn again only when it has something else to show. */
export const SidebarSessionNode = memo(function SidebarSessionNode({ row }: { row: SessionRow }) {
  countStreamMetric('ui.sidebar_session_node.render')
  const { t } = useI18n()
  const { session } = row.node
  const { alwaysShowActions } = useSidebarOptions()
  const id = useId()
  const rowRef = useRef<HTMLDivElement>(null)
  const mainRef = useRef<HTMLDivElement>(null)
  const title = useShownTitle(session)
  const query = useNormalizedSearchQuery()
  const hasChildren = isNestingContext(row.renderContext) && row.node.children.length > 0
  const status = useSessionStatusMarks(session, !(hasChildren && row.expanded))
  const isSelected = useSidebarSelectionStore(({ enabled, selectedIds }) => (enabled ? selectedIds.has(session.id) : undefined))
  const isEditing = useSidebarViewStore(({ editingRowKey }) => editingRowKey === row.key)
  const menu = useSidebarMenuState(`session-menu:${row.key}`)
  // Buttons, menu and card are the dear part of a row, and most rows only scroll by.
  const [wasVisited, setVisited] = useState(false)

  const { findFocus, ...focus } = useRowFocus(rowRef)
  const startRename = () => startSessionRename(session.id, row.key)
  const gestures = useRowGestures(row, { startRename, openMenu: () => menu.setPlace('button'), findFocus })

  const isChosen = status.isCurrent || isSelected
  const wantsAttention = status.mark === 'unread' || status.mark === 'asking'
  const isTwoLine = isTwoLineContext(row.renderContext)
  const hasActions = !isEditing && (menu.place !== null || ((wasVisited || alwaysShowActions) && isSelected === undefined))
  return (
    <div
      ref={rowRef}
      data-session-row={session.id}
      data-session-scope={row.selectionScopeKey ?? ''}
      data-session-archived={row.archived ? 1 : 0}
      data-actions={hasActions ? (alwaysShowActions ? 'always' : menu.place ? 'open' : 'hover') : undefined}
      data-two-lines={isTwoLine || undefined}
      aria-current={status.isCurrent ? 'page' : undefined}
      className={mergeClassNames(
        'mv-row',
        isChosen ? 'bg-selection text-selection-foreground' : 'hover:bg-hover active:bg-active data-[actions=open]:bg-hover',
        !isChosen && (status.mark ? 'text-foreground' : 'text-muted-foreground'),
        isSelected && 'inset-ring inset-ring-border-strong',
      )}
      style={{ paddingInlineStart: 8 + rowIndent(row.depth) }}
      onClick={gestures.onClick}
      onDoubleClick={gestures.onDoubleClick}
      onContextMenu={(event) => menu.setPlace(placeOfContextMenu(event))}
      onPointerDown={gestures.loadAhead}
      onPointerEnter={({ pointerType }) => {
        setVisited(true)
        if (pointerType === 'mouse') gestures.schedulePrefetch()
      }}
      onPointerLeave={gestures.cancelPrefetch}
      onFocus={() => {
        setVisited(true)
        focus.onFocus()
      }}
      onBlur={focus.onBlur}
    >
      <LeadingSlot row={row} mark={status.mark} hasChildren={hasChildren} isSelected={isSelected} />
      {isEditing && (
        <RenameField
          data-session-rename-form={row.key}
          name={title}
          label={t('sessions.sidebar.session.menu.rename')}
          onRename={(name) => void renameSession(session.id, name)}
          onClose={clearSessionRename}
          findFocus={findFocus}
        />
      )}
      <div
        ref={mainRef}
        hidden={isEditing}
        role="button"
        tabIndex={0}
        data-session-row-main
        aria-labelledby={`${id}-title`}
        aria-describedby={`${id}-marks`}
        aria-pressed={isSelected}
        aria-expanded={hasChildren ? row.expanded : undefined}
        className="flex min-w-0 grow flex-col justify-center self-stretch outline-none"
        onKeyDown={gestures.onKeyDown}
        onFocus={gestures.schedulePrefetch}
        onBlur={gestures.cancelPrefetch}
      >
        <span className="mv-row-line flex items-center gap-2">
          <span id={`${id}-title`} className={mergeClassNames('min-w-0 grow', wantsAttention && 'font-medium')}>
            <bdi className="block w-fit max-w-full truncate">{highlightSearchMatch(title, query)}</bdi>
          </span>
          <RowMarks id={`${id}-marks`} row={row} status={status} />
        </span>
        {isTwoLine && <SecondLine row={row} status={status} />}
      </div>
      {hasActions && (
        <RowActions row={row} menuPlace={menu.place} onMenuPlaceChange={menu.setPlace} onRename={startRename} findFocus={findFocus} />
      )}
      {hasActions && !menu.place && !isVSCodeWebView() && (
        <HoverCard mainRef={mainRef} row={row} title={title} isWorking={status.isWorking} />
      )}
    </div>
  )
})

type LeadingSlotProps = { row: SessionRow; mark: SessionStatus['mark']; hasChildren: boolean; isSelected: boolean | undefined }

/** The session's state. The chevron of its sub-sessions takes that place while the row is pointed at. */
function LeadingSlot({ row, mark, hasChildren, isSelected }: LeadingSlotProps) {
  const { t } = useI18n()
  return (
    <span className="mv-row-lead">
      {isSelected === undefined ? (
        <StatusGlyph mark={mark} className="mv-row-glyph" />
      ) : (
        <Icon name={isSelected ? 'checkbox' : 'checkbox-blank'} className={isSelected ? 'text-primary' : 'text-faint-foreground'} />
      )}
      {hasChildren && isSelected === undefined && (
        <button
          type="button"
          tabIndex={-1}
          aria-expanded={row.expanded}
          aria-label={t(`sessions.sidebar.session.subsessions.${row.expanded ? 'collapse' : 'expand'}`)}
          className="mv-row-chevron text-muted-foreground hover:bg-hover hover:text-foreground active:bg-active"
          {...ownEvents}
          onClick={(event) => {
            event.stopPropagation()
            toggleParent(expansionKey(row.renderContext, row.archived, row.node.session.id))
          }}
        >
          <Icon name={row.expanded ? 'arrow-down-s' : 'arrow-right-s'} className="size-3.5" />
        </button>
      )}
    </span>
  )
}
