/*
 * Lists agents in a dropdown menu and supplies the parts that other agent pickers reuse: the
 * coloured dot, the summary and the favourite star. The menu holds no choice of its own; it
 * reports a name through `onChange` and shows the `value` it is given. Favourites live in the UI
 * store, so a star changed in one place changes wherever that agent is listed.
 */
import type { ComponentProps } from 'react'
import { formatAgentLabel } from '../../../config/agent-labels'
import { useI18n } from '../../../i18n/i18n-provider'
import type { AgentRecord } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import { DropdownMenuContent, DropdownMenuRadioGroup, DropdownMenuRadioItem } from '../../../ui/popups/dropdown-menu'
import { useAgentColor } from './use-agent-color'
import { FavoriteStarButton } from '../picker-parts'

/**
 * The content's own `onChange` is left out because here it takes an agent's name, not an event.
 */
type AgentMenuProps = Omit<ComponentProps<typeof DropdownMenuContent>, 'onChange'> & {
  agents: readonly AgentRecord[]
  value: string
  onChange(name: string): void
  /** Of a first entry that chooses the empty name. */
  noneLabel?: string
}

/**
 * Remaining props come after the default width, so a caller's `className` replaces it. The entry
 * for none has the value '', which `onChange` passes on like any name.
 */
export function AgentMenu({ agents, value, onChange, noneLabel, ...props }: AgentMenuProps) {
  return (
    <DropdownMenuContent className="w-88" {...props}>
      <DropdownMenuRadioGroup value={value} onValueChange={onChange}>
        {noneLabel && (
          <DropdownMenuRadioItem value="" closeOnClick>
            {noneLabel}
          </DropdownMenuRadioItem>
        )}
        {agents.map((agent) => (
          <DropdownMenuRadioItem
            key={agent.name}
            value={agent.name}
            label={agent.name}
            closeOnClick
            className="group"
            onKeyDownCapture={(event) => {
              // Shift+Enter marks the highlighted agent as a favourite; other keys go on to the
              // menu untouched.
              if (event.key !== 'Enter' || !event.shiftKey) return
              // Caught in the capture phase and stopped there, before the item's own handler could
              // take Enter as a choice and close the menu.
              event.stopPropagation()
              useUIStore.getState().toggleFavoriteAgent(agent.name)
            }}
          >
            <AgentSummary agent={agent} />
            <AgentStar name={agent.name} isInOption className="-my-0.5 not-group-data-highlighted:not-data-favorite:invisible" />
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
    </DropdownMenuContent>
  )
}

/**
 * Hidden from screen readers, as the colour only repeats what the name beside it says. Without a
 * name it takes the default agent's colour.
 */
export function AgentDot({ name }: { name: string | undefined }) {
  return (
    <span aria-hidden="true" className="inline-block size-2 shrink-0 rounded-full" style={{ background: useAgentColor()(name).color }} />
  )
}

/**
 * The name is cut to one line and the description to two, which keeps long texts from stretching a
 * row. `bdi` keeps the writing direction of either from affecting the text around it.
 */
export function AgentSummary({ agent }: { agent: AgentRecord }) {
  return (
    <span className="flex min-w-0 flex-1 items-baseline gap-2">
      <AgentDot name={agent.name} />
      <span className="flex min-w-0 flex-col items-start">
        <bdi className="max-w-full truncate">{formatAgentLabel([], agent.name)}</bdi>
        {agent.description && <bdi className="line-clamp-2 text-meta text-muted-foreground">{agent.description}</bdi>}
      </span>
    </span>
  )
}

/** Cycling keeps to the favourites once there are any. */
export function AgentStar({ name, ...props }: { name: string; className: string; isInOption?: boolean }) {
  const { t } = useI18n()
  // Selects a boolean rather than the list, so a star renders again only when its own agent is
  // added or removed.
  const favorite = useUIStore((state) => state.favoriteAgents.includes(name))
  const toggle = useUIStore((state) => state.toggleFavoriteAgent)
  const label = t(favorite ? 'chat.modelControls.removeFromFavorites' : 'chat.modelControls.agentFavoriteAdd')
  return <FavoriteStarButton {...{ favorite, label }} onToggle={() => toggle(name)} {...props} />
}
