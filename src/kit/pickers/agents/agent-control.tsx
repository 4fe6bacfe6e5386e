/*
 * Shows the agent of the next prompt as a button and lets the user change it, in one form for the
 * mouse and one for touch. Both read the same list of visible primary agents from the config
 * store, render nothing while it is empty, and pass the pick on to the `choice` they are given,
 * keeping only the open state themselves. The details view is loaded when it is first needed.
 */
import { type ComponentProps, useEffect, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { formatAgentLabel, selectPrimaryAgents } from '../../../config/agent-labels'
import { getVisibleAgents } from '../../../config/config-reads'
import { useConfigStore } from '../../../config/config-store'
import { useI18n } from '../../../i18n/i18n-provider'
import type { AgentRecord } from '../../../runtime/opencode/records'
import { MobileOverlay } from '../../../ui/dialogs/mobile-overlay'
import { IconButton } from '../../../ui/icon-button'
import { keepFocus } from '../../../ui/keep-focus'
import { lateView } from '../../../ui/late-view'
import { DropdownMenu, DropdownMenuTrigger } from '../../../ui/popups/dropdown-menu'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../ui/popups/tooltip'
import type { ModelChoice } from '../models/use-model-choice'
import { controlClasses, SheetRow } from '../picker-parts'
import { useFocusReturn } from '../use-focus-return'
import { AgentDot, AgentMenu, AgentStar, AgentSummary } from './agent-menu'
import { useAgentOnTab } from './pick-agent'

const AgentFacts = lateView(() => import('./agent-facts').then((module) => module.AgentFacts))

const longPressTime = 500

function usePrimaryAgents(): AgentRecord[] {
  // The shallow comparison keeps the former array while it holds the same agents in the same
  // order, so unrelated changes of the store don't render the controls again.
  return useConfigStore(useShallow((state) => selectPrimaryAgents(getVisibleAgents(state))))
}

/** With a mouse: a menu of the agents, and the present one's facts as its tooltip. */
export function AgentDropdown({ choice }: { choice: ModelChoice }) {
  const { t } = useI18n()
  const agents = usePrimaryAgents()
  const [isOpen, setOpen] = useState(false)
  const isOnTab = useAgentOnTab()
  // Told of each opening and closing, as the menu itself is given `finalFocus={false}`. Like the
  // other hooks it has to stand above the early return, since React needs the same hooks in each
  // render.
  useFocusReturn(isOpen)
  if (agents.length === 0) return null
  // Menu and tooltip share one button as their trigger. The tooltip is disabled while the menu is
  // open, so that the two don't lie over each other.
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <Tooltip disabled={isOpen}>
        <TooltipTrigger asChild>
          <DropdownMenuTrigger asChild>
            <AgentButton name={choice.agent} agents={agents} />
          </DropdownMenuTrigger>
        </TooltipTrigger>
        <TooltipContent side="top">
          <AgentFacts agent={agents.find(({ name }) => name === choice.agent)} />
          {isOnTab && <p className="max-w-60 border-t pt-1.5 pb-1 text-muted-foreground">{t('chat.modelControls.tabHint')}</p>}
        </TooltipContent>
      </Tooltip>
      {/* Tab changes it while the focus is elsewhere. */}
      <span aria-live="polite" className="sr-only">
        {t('chat.modelControls.agentWith', { agent: formatAgentLabel(agents, choice.agent) })}
      </span>
      <AgentMenu
        side="top"
        align="end"
        constrainToMain
        finalFocus={false}
        agents={agents}
        value={choice.agent ?? ''}
        onChange={choice.pickAgent}
      />
    </DropdownMenu>
  )
}

/** On a phone: a tap goes to the next agent, a long press opens all of them. */
export function AgentCycleButton({ choice }: { choice: ModelChoice }) {
  const { t } = useI18n()
  const agents = usePrimaryAgents()
  // One state for two overlays, so they can't be open together: 'list' shows all agents, a record
  // shows that agent's details, null shows neither. Closing the details sets 'list' again and so
  // leads back.
  const [sheet, setSheet] = useState<'list' | AgentRecord | null>(null)
  // `typeof null` is 'object' too, so a closed sheet comes out as null here without a case of its
  // own.
  const described = typeof sheet === 'object' ? sheet : null
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const cancel = () => clearTimeout(timer.current)
  // Without this, a button removed during a press would leave its timer running.
  useEffect(() => () => clearTimeout(timer.current), [])
  if (agents.length === 0) return null

  // Choosing closes the sheet, whereas the star in a row only marks a favourite and leaves it
  // open.
  const pick = (name: string) => {
    choice.pickAgent(name)
    setSheet(null)
  }
  // The press and the click work together. Released after 200 ms, the timer is cleared and the
  // click goes one agent on. Held for 600 ms, the timer has set 'list' by then, and the click that
  // may follow finds `sheet` set and doesn't cycle as well. Leaving the button or a cancelled
  // pointer also clears the timer, so a swipe that starts here opens nothing.
  return (
    <>
      <AgentButton
        name={choice.agent}
        agents={agents}
        className="max-w-20"
        onMouseDown={keepFocus}
        onContextMenu={keepFocus}
        onPointerDown={() => (timer.current = setTimeout(() => setSheet('list'), longPressTime))}
        onPointerUp={cancel}
        onPointerLeave={cancel}
        onPointerCancel={cancel}
        onClick={() => sheet || choice.cycleAgent(1)}
      />
      <MobileOverlay open={sheet === 'list'} title={t('chat.modelControls.selectAgent')} onClose={() => setSheet(null)}>
        {agents.map((agent) => (
          <SheetRow
            key={agent.name}
            isChosen={agent.name === choice.agent}
            onClick={() => pick(agent.name)}
            after={
              <>
                <IconButton
                  icon="information"
                  label={t('chat.modelControls.agentDetails')}
                  hasTooltip={false}
                  className="size-touch"
                  onClick={() => setSheet(agent)}
                />
                <AgentStar name={agent.name} className="size-touch" />
              </>
            }
          >
            <AgentSummary agent={agent} />
          </SheetRow>
        ))}
      </MobileOverlay>
      <MobileOverlay open={described !== null} title={formatAgentLabel(agents, described?.name)} onClose={() => setSheet('list')}>
        {described && <AgentFacts agent={described} />}
      </MobileOverlay>
    </>
  )
}

/**
 * The button that both forms share. Other props are spread before the label and the classes, so
 * handlers from the triggers reach the button while its accessible name and look stay fixed.
 * `name` is the agent's and is taken out of the button's own attributes.
 */
function AgentButton({
  name,
  agents,
  className = 'max-w-32',
  ...props
}: Omit<ComponentProps<'button'>, 'name'> & { name: string | undefined; agents: AgentRecord[] }) {
  const { t } = useI18n()
  const label = formatAgentLabel(agents, name)
  return (
    <button
      type="button"
      {...props}
      aria-label={t('chat.modelControls.agentWith', { agent: label })}
      className={`${controlClasses} ${className} flex-none!`}
    >
      <AgentDot name={name} />
      <bdi className="truncate">{label}</bdi>
    </button>
  )
}
