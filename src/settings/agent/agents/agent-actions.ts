import { isPrimaryAgentMode } from '../../../config/agent-labels'
import {
  type AgentsState,
  selectAgentsForDirectory,
  selectDisabledAgentsForDirectory,
  useAgentsStore,
} from '../../../config/catalogues/agents-store'
import type { Translate } from '../../../i18n/translate'
import type { AgentRecord } from '../../../runtime/opencode/records'
import { toast } from '../../../ui/toast'
import { draftName, keepDraft } from '../kit/editing/drafts'
import { tellWriteResult } from '../kit/editing/write-result'
import { nameItemCopy, nameNewItem } from '../kit/item-names'
import { readAgentValues, writeAgentValues } from './agent-values'

// What an agent sends along may hold keys. A copy gets the rest of it from its original.
keepDraft<'agentDraft', AgentsState['agentDraft']>(useAgentsStore, 'agentDraft', (draft) => ({
  ...draft,
  ...writeAgentValues({ sampling: readAgentValues(draft).sampling }),
}))

/** All names that are taken, also by agents that are hidden or switched off. */
export function listAgentNames(directory: string | null): string[] {
  const state = useAgentsStore.getState()
  return [...selectAgentsForDirectory(state, directory), ...selectDisabledAgentsForDirectory(state, directory)].map(({ name }) => name)
}

/** Goes on with the one that is begun, if there is one. */
export function beginAgent(directory: string | null): void {
  const { agentDraft, setAgentDraft, setSelectedAgent } = useAgentsStore.getState()
  if (!agentDraft) setAgentDraft({ name: nameNewItem('new-agent', listAgentNames(directory)), scope: 'user', mode: 'all' })
  setSelectedAgent(draftName)
}

/** A copy begins with everything that the agent says about itself. Fails with a text for the user. */
export async function copyAgent(agent: AgentRecord, directory: string | null): Promise<void> {
  const store = useAgentsStore.getState()
  const entity = await store.fetchAgentEntity(agent.name, directory)
  if (!entity) throw new Error(`The definition of ${agent.name} can’t be read.`)
  const name = nameItemCopy(agent.name, listAgentNames(directory))
  const scope = entity.scope ?? agent.scope ?? 'user'
  const { mode } = readAgentValues(entity.config)
  const copyOf = { name: agent.name, directory }
  store.setAgentDraft({ ...entity.config, mode, name, scope, projectPath: directory ?? undefined, copyOf })
  store.setSelectedAgent(draftName)
}

/** Says what came of it, if that isn't plain to see. */
export async function switchAgent(name: string, isOn: boolean, directory: string | null, t: Translate): Promise<void> {
  try {
    tellWriteResult(await useAgentsStore.getState().updateAgent(name, { disabled: !isOn }, directory), t)
  } catch (error) {
    toast.failure(t(isOn ? 'settings.agents.sidebar.toast.enableFailed' : 'settings.agents.sidebar.toast.disableFailed', { name }), error)
  }
}

/** The last agent to talk to can't be removed. */
export function isLastPrimaryAgent(agent: AgentRecord, directory: string | null): boolean {
  const isPrimary = (one: AgentRecord) => isPrimaryAgentMode(one.mode) && !one.hidden
  return isPrimary(agent) && selectAgentsForDirectory(useAgentsStore.getState(), directory).filter(isPrimary).length <= 1
}
