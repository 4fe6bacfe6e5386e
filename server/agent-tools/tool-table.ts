import { readSetting } from '../../src/contract/settings'
import { knowledgeTool } from '../automation/context/knowledge-tool'
import { memoryTool } from '../automation/memory/memory-tool'
import { webTool } from '../browser-control/web-tool'
import type { SettingsFile } from '../settings/settings-file'
import type { AgentTool } from './agent-tool'
import { control } from './control'
import { notify } from './notify'
import { render } from './render'

/** What the server offers the agent. A room with a tool of its own enters it here. */
export const agentTools: readonly AgentTool[] = [control, notify, render, webTool, knowledgeTool, memoryTool]

export function enabledTools(settings: SettingsFile): AgentTool[] {
  return agentTools.filter(({ enabledBy }) => readSetting(settings.read(), enabledBy))
}
