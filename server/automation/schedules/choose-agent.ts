import type { AgentInfo, ConfigEntry } from '@opencode/client'
import type { TaskExecution } from '../../../src/contract/scheduled-tasks'
import { readSetting } from '../../../src/contract/settings'
import { askOpenCode, readOpenCodeData } from '../../opencode/ask-opencode'
import { findProject } from '../../projects/known-projects'
import type { Services } from '../../services'

/** Undefined: the one that OpenCode takes by itself. `isLoop`: a file can name an agent alone, such as one that may only read. */
export function chooseAgent(
  settings: Services['settings'],
  projectId: string,
  { useDefaults, agent }: TaskExecution,
  isLoop: boolean,
): string | undefined {
  if (!useDefaults || (isLoop && agent)) return agent || undefined
  return findProject(settings, projectId)?.defaultAgent || readSetting(settings.read(), 'defaultAgent') || undefined
}

/** What it is told and what it may do: both can come with a repository. Null: there is none of that name. */
export async function describeAgent(
  openCode: Services['openCode'],
  directory: string,
  name: string | undefined,
): Promise<{ name: string; text: string } | null> {
  const agents = await readOpenCodeData<AgentInfo[]>(openCode, '/api/agent', directory)
  const agent = name ? agents.find(({ id }) => id === name) : await findDefault(openCode, directory, agents)
  if (!agent) return null
  const rules = agent.permissions.map(({ action, resource, effect }) => `${effect} ${action} ${resource}`)
  return { name: `@${agent.id}`, text: [agent.system?.trim(), rules.join('\n')].filter(Boolean).join('\n\n') }
}

async function findDefault(
  openCode: Services['openCode'],
  directory: string,
  agents: readonly AgentInfo[],
): Promise<AgentInfo | undefined> {
  const entries = await askOpenCode<ConfigEntry[]>(openCode, '/api/config', { directory })
  const named = entries.flatMap((entry) => (entry.type === 'document' && entry.info.default_agent) || []).at(-1)
  const usable = agents.filter(({ mode, hidden }) => mode !== 'subagent' && !hidden)
  return usable.find(({ id }) => id === named) ?? usable[0]
}
