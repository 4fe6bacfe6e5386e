import { memo, useRef } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { readMultiRunMembership } from '../../../sessions/attempts/membership'
import { useUIStore } from '../../../shell/ui-store'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { ProviderLogo } from '../../../ui/icons/provider-logo'
import { useRowFocus } from '../../../ui/row-focus'
import type { SessionNode } from '../../model/session-node'
import { rowIndent, type RunRow } from '../../model/sidebar-row'
import { toggleRow } from '../sidebar-actions'
import { HiddenActivity } from './collapsed-activity-icon'
import { HeaderButton, HeaderCount, HeaderRow } from './header-parts'

/** Heads several sessions that got the same prompt. */
export const RunHeader = memo(function RunHeader({ row }: { row: RunRow }) {
  const { t } = useI18n()
  const { runKey, title, nodes, depth, collapsed, forceExpanded } = row
  const rowRef = useRef<HTMLDivElement>(null)
  const { onFocus, onBlur } = useRowFocus(rowRef)
  const isShown = useUIStore((state) => state.runOverviewKey === runKey)
  const actions = (
    <IconButton
      icon="arrow-left-right"
      label={t('multirun.menu.compare')}
      className="mv-row-action"
      onClick={() => useUIStore.getState().setRunOverviewKey(runKey)}
    />
  )
  return (
    <HeaderRow
      ref={rowRef}
      className={isShown ? 'bg-selection text-selection-foreground' : undefined}
      style={{ paddingInlineStart: 8 + rowIndent(depth) }}
      {...{ actions, onFocus, onBlur }}
    >
      <HeaderButton
        glyph={<Icon name="git-fork" className="size-3.5 text-muted-foreground" />}
        aria-current={isShown ? 'page' : undefined}
        collapsed={forceExpanded ? undefined : collapsed}
        onClick={() => toggleRow(row)}
      >
        <bdi className="truncate">{title}</bdi>
        <Providers nodes={nodes} />
        {collapsed && <HiddenActivity nodes={nodes} />}
        <HeaderCount count={nodes.length} />
      </HeaderButton>
    </HeaderRow>
  )
})

const mostLogos = 3

function Providers({ nodes }: { nodes: readonly SessionNode[] }) {
  const ids = new Set(nodes.map(({ session }) => readMultiRunMembership(session)?.providerID ?? ''))
  return (
    <span aria-hidden="true" className="flex shrink-0 items-center gap-0.5 opacity-55">
      {[...ids].slice(0, mostLogos).map((id) => <ProviderLogo key={id} providerId={id} className="size-3" asBackground />)}
    </span>
  )
}
