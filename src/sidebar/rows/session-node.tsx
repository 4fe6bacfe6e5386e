/*
 * Draws one session's row: the leading slot, the title with its marks, a second line in some
 * lists, and the buttons and hover card. useRowState supplies what is shown, useRowGestures what
 * pointer and keys do, and useRowFocus the findFocus that gestures, rename field and actions
 * share. Clicks are caught on the whole row, while keyboard focus and keys belong to the title's
 * part within it. isSelected has three values throughout: undefined draws no checkbox, true and
 * false draw one and push glyph, chevron and hover buttons aside.
 */
import { memo, useId, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { countStreamMetric } from '../../lib/stream-metrics'
import { isVSCodeWebView } from '../../runtime/platform'
import { Icon } from '../../ui/icons/icon'
import { highlightSearchMatch } from '../../ui/text/search-highlight'
import { whenPointerStays } from '../list/virtual-list/viewport'
import { expansionKey, isNestingContext, isTwoLineContext, rowIndent, type SessionRow } from '../model/sidebar-row'
import { useSidebarOptions } from '../sidebar-options'
import { clearSessionRename, setMenuPlace, startSessionRename, toggleParent } from '../../shell/sidebar-view-store'
import { HoverCard } from './hover-card'
import { ownEvents, placeOfContextMenu } from '../../kit/rows/action-menu'
import { RowActions } from './menus/row-actions'
import { RenameField } from './rename-field'
import { RowMarks, SecondLine } from './row-content'
import { useRowFocus } from '../../ui/row-focus'
import { useRowState, type RowState, type SessionStatus } from './row-state'
import './rows.css'
import { renameSession } from './session-actions'
import { StatusGlyph } from './session-status'
import { useRowGestures } from './use-row-gestures'

/** The row of a session. It is drawn again only when it has something else to show. */
export const SidebarSessionNode = memo(function SidebarSessionNode({ row }: { row: SessionRow }) {
  countStreamMetric('ui.sidebar_session_node.render')
  const { t } = useI18n()
  const { session } = row.node
  const { alwaysShowActions } = useSidebarOptions()
  // Base of the -title, -state and -marks ids that the aria attributes point to. The session's id
  // would clash as soon as two lists showed the same session.
  const id = useId()
  const rowRef = useRef<HTMLDivElement>(null)
  const mainRef = useRef<HTMLDivElement>(null)
  // Both are needed: where the context doesn't nest, a session with children gets neither a
  // chevron nor aria-expanded.
  const hasChildren = isNestingContext(row.renderContext) && row.node.children.length > 0
  const state = useRowState(row)
  const { title, mark, isCurrent, isSelected, isEditing, menuPlace } = state
  // Buttons, menu and card are the dear part of a row, and most rows only scroll by.
  const [wasVisited, setVisited] = useState(false)

  const { findFocus, ...focus } = useRowFocus(rowRef)
  const startRename = () => startSessionRename(session.id, row.key)
  // F2 and a double click share startRename with the menu. A menu opened by key takes the place
  // 'button', while a right click passes the place worked out from its event.
  const gestures = useRowGestures(row, { startRename, openMenu: () => setMenuPlace(row.key, 'button'), findFocus })

  const wantsAttention = mark === 'unread' || mark === 'failed' || mark === 'asking'
  const isTwoLine = isTwoLineContext(row.renderContext)
  // Nobody points at a row there, so its chevron needs the place for itself.
  const hasMarkAtEnd = alwaysShowActions && hasChildren && isSelected === undefined
  // A rename hides the buttons in any case. An open menu keeps them mounted even on a row that was
  // never visited, because the menu hangs on them. Otherwise it takes a visit or the option, and
  // no checkbox: with wasVisited true, menuPlace null and isSelected false the result is false.
  const hasActions = !isEditing && (menuPlace !== null || ((wasVisited || alwaysShowActions) && isSelected === undefined))
  return (
    <div
      ref={rowRef}
      data-session-row={session.id}
      data-session-scope={row.selectionScopeKey ?? ''}
      data-session-archived={row.archived ? 1 : 0}
      data-actions={hasActions ? (alwaysShowActions ? 'always' : menuPlace ? 'open' : 'hover') : undefined}
      data-two-lines={isTwoLine || undefined}
      className={`mv-row ${colorsOf(state)}`}
      style={row.depth > 0 ? { paddingInlineStart: 8 + rowIndent(row.depth) } : undefined}
      onClick={gestures.onClick}
      onDoubleClick={gestures.onDoubleClick}
      onContextMenu={(event) => setMenuPlace(row.key, placeOfContextMenu(event))}
      onPointerDown={gestures.loadAhead}
      onPointerEnter={({ currentTarget, pointerType }) =>
        whenPointerStays(currentTarget, () => {
          // Nothing sets this back, so the buttons stay mounted after the pointer has left, until
          // the row itself goes.
          setVisited(true)
          // A finger has no hover that announces a choice. Its loading starts on pointer down,
          // through loadAhead.
          if (pointerType === 'mouse') gestures.schedulePrefetch()
        })
      }
      onPointerLeave={gestures.cancelPrefetch}
      onFocus={() => {
        // Focus counts as a visit as well, or somebody who comes by keyboard would find no buttons
        // to go on to.
        setVisited(true)
        focus.onFocus()
      }}
      onBlur={focus.onBlur}
    >
      <LeadingSlot id={`${id}-state`} row={row} mark={hasMarkAtEnd ? undefined : mark} hasChildren={hasChildren} isSelected={isSelected} />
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
        aria-describedby={`${id}-state ${id}-marks`}
        aria-current={isCurrent ? 'page' : undefined}
        aria-pressed={isSelected}
        aria-expanded={hasChildren ? row.expanded : undefined}
        className="flex min-w-0 grow flex-col justify-center self-stretch outline-none"
        onKeyDown={gestures.onKeyDown}
        onFocus={gestures.schedulePrefetch}
        onBlur={gestures.cancelPrefetch}
      >
        <span className="mv-row-line flex items-center gap-2">
          <bdi id={`${id}-title`} className={wantsAttention ? 'truncate font-medium' : 'truncate'}>
            {highlightSearchMatch(title, state.query)}
          </bdi>
          <RowMarks id={`${id}-marks`} row={row} state={state} hasMark={hasMarkAtEnd} />
        </span>
        {isTwoLine && <SecondLine row={row} state={state} />}
      </div>
      {hasActions && <RowActions row={row} menuPlace={menuPlace} onRename={startRename} findFocus={findFocus} />}
      {hasActions && !menuPlace && !isVSCodeWebView() && <HoverCard mainRef={mainRef} row={row} state={state} />}
    </div>
  )
})

/**
 * The order decides: a row that is both selected and current gets the look with the ring, so that
 * a selection stays visible on the current session.
 */
function colorsOf({ isCurrent, isSelected, mark }: RowState): string {
  if (isSelected) return 'bg-selection text-selection-foreground inset-ring inset-ring-border-strong'
  if (isCurrent) return 'bg-selection text-selection-foreground'
  // Any mark lifts the text out of the muted colour. The data-actions variant keeps the hover
  // ground while the menu is open, when the pointer may well be off the row.
  return `hover:bg-hover active:bg-active data-[actions=open]:bg-hover ${mark ? 'text-foreground' : 'text-muted-foreground'}`
}

type LeadingSlotProps = {
  id: string
  row: SessionRow
  /**
   * Also undefined when the row shows its mark at the end of the line, which leaves this slot to
   * the chevron.
   */
  mark: SessionStatus['mark'] | undefined
  hasChildren: boolean
  /**
   * Undefined draws the glyph and chevron; true or false draws a ticked or empty checkbox in their
   * stead.
   */
  isSelected: boolean | undefined
}

/** The session's state. The chevron of its sub-sessions takes that place while the row is pointed at. */
function LeadingSlot({ id, row, mark, hasChildren, isSelected }: LeadingSlotProps) {
  const { t } = useI18n()
  // The id sits on the glyph alone. Without a glyph the row's aria-describedby points to nothing
  // for this part, and browsers pass over that.
  return (
    <span className="mv-row-lead">
      {isSelected === undefined ? (
        mark && (
          <span id={id} className="mv-row-glyph flex">
            <StatusGlyph mark={mark} />
          </span>
        )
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
            // The click would otherwise reach the row's own onClick and open the session as well
            // as unfold it.
            event.stopPropagation()
            // Context and archived flag go into the key beside the id, so that the same session
            // can be open in one list and folded in another.
            toggleParent(expansionKey(row.renderContext, row.archived, row.node.session.id))
          }}
        >
          <Icon name={row.expanded ? 'arrow-down-s' : 'arrow-right-s'} className="size-3.5" />
        </button>
      )}
    </span>
  )
}
