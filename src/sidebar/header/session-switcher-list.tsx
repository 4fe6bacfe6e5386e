/*
 * Fills the session switcher's menu with an entry for a new session, the drafts where there are no
 * tabs, and the recent sessions as trees that can be unfolded. `SessionSwitcherList` holds which
 * rows are expanded and flattens the trees into sibling rows; `SessionSwitcherItem` draws one row
 * and reports its toggling back. On mounting, the row of the current session gets the focus, which
 * works only because its ancestors start out expanded.
 */
import { useEffect, useRef, useState, type KeyboardEvent, type ReactElement } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { toggleSetMember } from '../../lib/collections'
import { findSessionAncestors } from '../../sessions/lists/list-labels'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSessionSpace } from '../../sessions/spaces/session-spaces'
import { shortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { keepFocus } from '../../ui/keep-focus'
import { DropdownMenuItem } from '../../ui/popups/dropdown-menu'
import { Icon } from '../../ui/icons/icon'
import type { SessionNode } from '../model/session-node'
import { drawSessionTime } from '../rows/row-content'
import { useSessionStatusMarks } from '../rows/row-state'
import { chooseSession, titleOf } from '../rows/session-actions'
import { RequestLabel, StatusGlyph } from '../rows/session-status'
import { LeftDrafts, type DraftEntryProps } from './left-drafts'
import { useRecentSessions, type RecentSession } from './recent-sessions'

/**
 * Marks the entry for a new session in the same attribute that holds session ids on the other
 * rows, so one query finds either.
 */
const newSessionId = 'new-session'

export function SessionSwitcherList() {
  const { t } = useI18n()
  const items = useRecentSessions()
  // The tab strip shows the drafts itself, so they are listed here only without it.
  const hasTabs = useUIStore((state) => state.sessionTabsEnabled && !state.isMobile)
  // Read once on mounting: a later change of the current session must not pull the focus to
  // another row.
  const [firstId] = useState(() => useSessionUiStore.getState().currentSessionId ?? newSessionId)
  // Rows under a collapsed parent aren't rendered. Without the ancestors in here, a current
  // subsession would have no row to focus.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set(findSessionAncestors(items, firstId)))
  const firstItemRef = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // By the second frame the menu has taken the focus itself.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => {
        // Rows are siblings of the first item, so its parent is the place to search. The id is
        // escaped because it stands inside a selector; if no row has it, the focus stays where it
        // is.
        firstItemRef.current?.parentElement?.querySelector<HTMLElement>(`[data-switcher-item-id="${CSS.escape(firstId)}"]`)?.focus()
      })
    })
    // `frame` holds whichever request came last, so this stops the outer or the inner one,
    // depending on how far it got.
    return () => cancelAnimationFrame(frame)
  }, [firstId])

  // Returns a row and, if it is expanded, those of its descendants in reading order. `item` is
  // handed down unchanged, so subsessions show the project and branch of their root; `node` comes
  // after the spread and replaces the root's node.
  const listTree = (item: RecentSession, node: SessionNode, depth: number): ReactElement[] => {
    const { id } = node.session
    const isExpanded = expanded.has(id)
    const toggle = () => setExpanded(toggleSetMember(expanded, id))
    return [
      <SessionSwitcherItem key={id} {...item} node={node} depth={depth} isExpanded={isExpanded} onToggle={toggle} />,
      ...(isExpanded ? node.children.flatMap((child) => listTree(item, child, depth + 1)) : []),
    ]
  }
  return (
    <>
      <DropdownMenuItem
        ref={firstItemRef}
        data-switcher-item-id={newSessionId}
        className="shrink-0"
        onSelect={() => shortcutActionRegistry.invoke('new_chat')}
      >
        <Icon name="chat-new" />
        {t('sessions.sidebar.header.actions.newSession')}
      </DropdownMenuItem>
      {!hasTabs && <LeftDrafts Entry={DraftItem} />}
      {items.flatMap((item) => listTree(item, item.node, 0))}
      {items.length === 0 && <p className="py-4 text-center text-muted-foreground">{t('sessions.switcher.empty')}</p>}
    </>
  )
}

function DraftItem({ onOpen, children }: DraftEntryProps) {
  return (
    <DropdownMenuItem className="shrink-0" onSelect={onOpen}>
      {children}
    </DropdownMenuItem>
  )
}

type ItemProps = RecentSession & { depth: number; isExpanded: boolean; onToggle(): void }

/**
 * The indent grows by 12 pixels a level: a row at depth 2 starts at 8 + 24 = 32.
 */
function SessionSwitcherItem({ node: { session, children }, projectLabel, branchLabel, depth, isExpanded, onToggle }: ItemProps) {
  const { t, direction } = useI18n()
  const status = useSessionStatusMarks(session, !isExpanded)
  const space = useSessionSpace(session.directory)
  // The name of a space goes before the branch, and the icon follows the same choice.
  const place = space?.name ?? branchLabel
  const { mark, isCurrent } = status
  // Keeps the moment of mounting, so the shown times are all reckoned from it, however often the
  // row renders again.
  const [openedAt] = useState(Date.now)
  const hasChildren = children.length > 0
  const toggleByArrow = (event: KeyboardEvent) => {
    // The arrow that points along the reading direction expands, the other collapses. Left to
    // right, a collapsed row gives `false === false` and listens to ArrowRight; an expanded one
    // gives `true === false` and listens to ArrowLeft. Right to left swaps them.
    if (!hasChildren || event.key !== (isExpanded === (direction === 'rtl') ? 'ArrowRight' : 'ArrowLeft')) return
    event.preventDefault()
    onToggle()
  }
  return (
    <DropdownMenuItem
      data-slot="session-switcher-item"
      data-switcher-item-id={session.id}
      label={titleOf(session)}
      aria-current={isCurrent || undefined}
      aria-expanded={hasChildren ? isExpanded : undefined}
      className={mergeClassNames('shrink-0', isCurrent && 'bg-selection text-selection-foreground data-highlighted:bg-selection')}
      style={{ paddingInlineStart: 8 + 12 * depth }}
      onKeyDown={toggleByArrow}
      onSelect={() => chooseSession(session)}
    >
      <span className="flex min-w-0 grow flex-col">
        <bdi className="max-w-full self-start truncate">{titleOf(session)}</bdi>
        <span className="flex items-center gap-2 text-micro whitespace-nowrap text-muted-foreground">
          <span className="tabular-nums">
            {mark === 'asking' ? <RequestLabel status={status} /> : drawSessionTime(session, status, openedAt)}
          </span>
          {projectLabel && <bdi className="truncate">{projectLabel}</bdi>}
          {place && (
            <span className="flex min-w-0 items-center gap-1">
              <Icon name={space ? 'box-3' : 'git-branch'} className="size-3" />
              <bdi className="truncate">{place}</bdi>
            </span>
          )}
        </span>
      </span>
      {hasChildren && (
        <span
          role="button"
          tabIndex={-1}
          data-switcher-expand
          aria-label={t(`sessions.sidebar.session.subsessions.${isExpanded ? 'collapse' : 'expand'}`)}
          className="mv-touch-target grid size-6 shrink-0 place-items-center rounded-sm text-muted-foreground hover:bg-hover hover:text-foreground active:bg-active"
          onMouseDown={keepFocus}
          onClick={(event) => {
            // The button lies inside the menu item, which would otherwise take the click as
            // choosing the session.
            event.stopPropagation()
            onToggle()
          }}
        >
          <Icon name={isExpanded ? 'arrow-down-s' : 'arrow-right-s'} />
        </span>
      )}
      <StatusGlyph mark={mark} />
    </DropdownMenuItem>
  )
}
