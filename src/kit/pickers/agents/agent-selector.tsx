/*
 * A form field that holds an agent's name, or the empty string for none. The value belongs to the
 * caller: a choice goes out through `onChange` and comes back as `agentName`. The field reads the
 * agents of the given folder from the config store, asks for them to be loaded where needed, and
 * stays disabled until the catalogue is ready. One trigger serves both layouts, opening a sheet on
 * mobile and a dropdown menu elsewhere.
 */
import { useEffect, useState } from 'react'
import { formatAgentLabel } from '../../../config/agent-labels'
import { selectAgentsForDirectory } from '../../../config/config-reads'
import { useConfigStore } from '../../../config/config-store'
import { loadAgents } from '../../../config/loading/load-agents'
import { useI18n } from '../../../i18n/i18n-provider'
import type { AgentRecord } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { MobileOverlay } from '../../../ui/dialogs/mobile-overlay'
import { Icon } from '../../../ui/icons/icon'
import { DropdownMenu, DropdownMenuTrigger } from '../../../ui/popups/dropdown-menu'
import { CatalogStatus, fieldClasses, SheetRow } from '../picker-parts'
import { useCatalogReadiness } from '../use-catalog-readiness'
import { AgentMenu, AgentSummary } from './agent-menu'

type AgentSelectorProps = {
  /** Empty: none is chosen. */
  agentName: string
  onChange(name: string): void
  /**
   * Narrows what is offered, on top of hidden agents, which are left out in any case. It doesn't
   * affect an agent that is already chosen.
   */
  filter?(agent: AgentRecord): boolean
  /** Whose agents are offered; left out: those of the active folder. */
  directory?: string | null
  className?: string
  'aria-label'?: string
}

/** An agent, or none, for a form. */
export function AgentSelector({ agentName, onChange, filter = () => true, directory, className, 'aria-label': name }: AgentSelectorProps) {
  const { t } = useI18n()
  const isMobile = useUIStore((state) => state.isMobile)
  const agents = useConfigStore((state) => selectAgentsForDirectory(state, directory))
  const { isReady, isUnavailable } = useCatalogReadiness('agents', directory)
  const [isOpen, setOpen] = useState(false)
  const isEmpty = agents.length === 0
  // A named folder is loaded even if agents are there already; without one, loading starts only
  // while the list is empty. The effect depends on `isEmpty` and not on the array, so a mere
  // change in the agents doesn't set off another load.
  useEffect(() => {
    if (directory || isEmpty) void loadAgents({ directory, source: 'agentSelector' })
  }, [directory, isEmpty])

  const options = agents.filter((agent) => !agent.hidden && filter(agent))
  // Looked up in all agents, not in `options`, so that a chosen agent which is hidden or filtered
  // out is still labelled from the full list.
  const label = agentName ? formatAgentLabel(agents, agentName) : t('settings.commands.agentSelector.notSelected')
  const noneLabel = t('chat.modelControls.modeValue.none')
  // Only the sheet's rows need this, because they don't close it by themselves. The menu's entries
  // close on click and report that through `onOpenChange`.
  const choose = (option: string) => {
    onChange(option)
    setOpen(false)
  }
  // A name that is already set shows even before the catalogue is ready, though the button is
  // still disabled; with no name the loading status stands there instead. The click handler is
  // added on mobile only, since elsewhere the menu's trigger does the opening.
  const trigger = (
    <button
      type="button"
      aria-label={name && t('common.labelled', { label: name, value: label })}
      disabled={!isReady}
      className={mergeClassNames(fieldClasses, className)}
      {...(isMobile && { onClick: () => setOpen(true) })}
    >
      {agentName || isReady ? (
        <>
          <Icon name="robot-2" className="size-3.5" />
          <bdi className="truncate">{label}</bdi>
        </>
      ) : (
        <CatalogStatus isUnavailable={isUnavailable} />
      )}
      <Icon name="arrow-down-s" className="ms-auto text-muted-foreground" />
    </button>
  )
  // The sheet puts the row for none first, marked as chosen while the name is empty, just as the
  // menu does with its `noneLabel`.
  if (isMobile) {
    return (
      <>
        {trigger}
        <MobileOverlay open={isOpen} title={t('chat.modelControls.selectAgent')} onClose={() => setOpen(false)}>
          <SheetRow isChosen={!agentName} onClick={() => choose('')}>
            {noneLabel}
          </SheetRow>
          {options.map((agent) => (
            <SheetRow key={agent.name} isChosen={agent.name === agentName} onClick={() => choose(agent.name)}>
              <AgentSummary agent={agent} />
            </SheetRow>
          ))}
        </MobileOverlay>
      </>
    )
  }
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild>{trigger}</DropdownMenuTrigger>
      <AgentMenu align="end" agents={options} value={agentName} noneLabel={noneLabel} onChange={onChange} />
    </DropdownMenu>
  )
}
