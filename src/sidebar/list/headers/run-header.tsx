/*
 * Draws the header row of a run, with its title, provider logos, session count and latest
 * activity. The row has two targets: the chevron folds the sessions through toggleRow, while the
 * main button opens the run's overview by putting runKey into the UI store. That same store value
 * comes back to mark the row as current while its overview is shown.
 */
import { memo, useRef } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { sessionActivityTime } from '../../../sync/session-records'
import { readMultiRunMembership } from '../../../sessions/attempts/membership'
import { useUIStore } from '../../../shell/ui-store'
import { Icon } from '../../../ui/icons/icon'
import { ProviderLogo } from '../../../ui/icons/provider-logo'
import { useRowFocus } from '../../../ui/row-focus'
import type { SessionNode } from '../../model/session-node'
import { rowIndent, type RunRow } from '../../model/sidebar-row'
import { RowAge } from '../../rows/row-content'
import { useSidebarOptions } from '../../sidebar-options'
import { toggleRow } from '../sidebar-actions'
import { HiddenActivity } from './collapsed-activity-icon'
import { HeaderButton, HeaderCount, HeaderRow } from './header-parts'

/** Heads several sessions that got the same prompt, and leads to their comparison. */
export const RunHeader = memo(function RunHeader({ row }: { row: RunRow }) {
  const { t } = useI18n()
  // While forceExpanded holds the row open, the chevron is not drawn and aria-expanded is left
  // off, because there is nothing to fold.
  const { runKey, title, nodes, depth, collapsed, forceExpanded } = row
  // With actions that always show, the chevron takes the lead slot alone. Otherwise the fork glyph
  // is drawn there as well, and during forceExpanded the glyph stands by itself.
  const { alwaysShowActions } = useSidebarOptions()
  const rowRef = useRef<HTMLDivElement>(null)
  const { onFocus, onBlur } = useRowFocus(rowRef)
  // The comparison happens inside the selector, so opening another run redraws only the headers
  // whose answer changes.
  const isShown = useUIStore((state) => state.runOverviewKey === runKey)
  const showOverview = () => {
    // On a phone the page may lie below the sheet already.
    useUIStore.getState().setSessionSwitcherOpen(false)
    useUIStore.getState().setRunOverviewKey(runKey)
  }
  // The age belongs to the most recently active session: times of 100, 250 and 180 give 250. This
  // needs at least one node, since Math.max of nothing is -Infinity. The chevron stays out of the
  // tab order.
  return (
    <HeaderRow
      ref={rowRef}
      className={isShown ? 'bg-selection text-selection-foreground' : undefined}
      style={{ paddingInlineStart: 8 + rowIndent(depth) }}
      {...{ onFocus, onBlur }}
    >
      <span className="mv-row-lead">
        {(forceExpanded || !alwaysShowActions) && <Icon name="git-fork" className="mv-row-glyph size-3.5 text-muted-foreground" />}
        {!forceExpanded && (
          <button
            type="button"
            tabIndex={-1}
            aria-expanded={!collapsed}
            aria-label={t(`sessions.sidebar.run.${collapsed ? 'expand' : 'collapse'}`)}
            className="mv-row-chevron text-muted-foreground hover:bg-hover hover:text-foreground active:bg-active"
            onClick={() => toggleRow(row)}
          >
            <Icon name={collapsed ? 'arrow-right-s' : 'arrow-down-s'} className="size-3.5" />
          </button>
        )}
      </span>
      <HeaderButton
        title={t('multirun.menu.compare')}
        aria-current={isShown ? 'page' : undefined}
        aria-expanded={forceExpanded ? undefined : !collapsed}
        onClick={showOverview}
      >
        <bdi className="truncate">{title}</bdi>
        <Providers nodes={nodes} />
        {collapsed && <HiddenActivity nodes={nodes} />}
        <HeaderCount count={nodes.length} />
        <RowAge time={Math.max(...nodes.map(({ session }) => sessionActivityTime(session)))} />
      </HeaderButton>
    </HeaderRow>
  )
})

/**
 * Further providers are dropped without a sign that there are more.
 */
const mostLogos = 3

function Providers({ nodes }: { nodes: readonly SessionNode[] }) {
  // The set keeps each provider once, in order of first appearance: sessions from a, b, a, c and d
  // give a, b, c, d, of which a, b and c are drawn. Sessions without a membership share one entry,
  // which also counts towards the limit.
  const ids = new Set(nodes.map(({ session }) => readMultiRunMembership(session)?.providerID ?? ''))
  return (
    <span aria-hidden="true" className="flex shrink-0 items-center gap-0.5 opacity-55">
      {[...ids].slice(0, mostLogos).map((id) => (
        <ProviderLogo key={id} providerId={id} className="size-3" asBackground />
      ))}
    </span>
  )
}
