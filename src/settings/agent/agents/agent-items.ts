/*
 * Lists the settings of agents that can be looked up, each with its title, its search words and a
 * step that prepares the page for it. The ids match the `settingsItem` of the rows on the agent's
 * page, so both have to change together. Most steps only make sure that some agent is shown, while
 * the one for the name begins a new agent.
 */
import { isAgentListedInSettings } from '../../../config/catalogues/agent-definitions'
import { selectAgentsForDirectory, useAgentsStore } from '../../../config/catalogues/agents-store'
import type { SettingsItem } from '../../../shell/settings-pages'
import { draftName } from '../kit/editing/drafts'
import { getSettingsDirectory } from '../kit/settings-directory'
import { beginAgent } from './agent-actions'

/** The rows are there only while some agent is shown. */
function showAgent(): void {
  // Read once, so that the load and the choice after it concern the same directory.
  const directory = getSettingsDirectory()
  const { selectedAgentName, agentDraft, setSelectedAgent, loadAgents } = useAgentsStore.getState()
  // Reads the store at each call, because the agents may arrive only with the load.
  const findListed = () => selectAgentsForDirectory(useAgentsStore.getState(), directory).filter(isAgentListedInSettings)
  // A selected name that is no longer listed doesn't count as shown, nor does the draft's name
  // without a draft.
  const isShown = () => (agentDraft && selectedAgentName === draftName) || findListed().some(({ name }) => name === selectedAgentName)
  void loadAgents(directory).then(() => {
    const [first] = findListed()
    // With no listed agent the selection stays as it is.
    if (first && !isShown()) setSelectedAgent(first.name)
  })
}

export function listAgentItems(): SettingsItem[] {
  return [
    {
      id: 'agents.name',
      titleKey: 'settings.agents.sidebar.actions.create',
      keywords: 'create add own custom agent subagent persona',
      // The row for the name exists only on the page of a new agent.
      prepare: () => beginAgent(getSettingsDirectory()),
    },
    { id: 'agents.mode', titleKey: 'settings.agents.page.field.mode', keywords: 'agent primary subagent mode', prepare: showAgent },
    {
      id: 'agents.prompt',
      titleKey: 'settings.agents.page.section.prompt',
      keywords: 'agent system prompt instructions',
      prepare: showAgent,
    },
    { id: 'agents.model', titleKey: 'settings.item.model', keywords: 'agent llm provider', prepare: showAgent },
    {
      id: 'agents.temperature',
      titleKey: 'settings.agents.page.field.temperature',
      keywords: 'agent sampling creativity',
      prepare: showAgent,
    },
    { id: 'agents.top-p', titleKey: 'settings.agents.page.field.topP', keywords: 'agent sampling nucleus', prepare: showAgent },
    { id: 'agents.steps', titleKey: 'settings.agents.page.field.steps', keywords: 'agent limit iterations turns', prepare: showAgent },
    {
      id: 'agents.permissions',
      titleKey: 'settings.agents.page.section.toolPermissions',
      keywords: 'agent allow deny ask rules tools shell bash edit read web approve',
      prepare: showAgent,
    },
  ]
}
