import type { Room } from '../services'
import { behaviorRoom } from './behavior'
import { agentsRoom } from './definitions/agents'
import { commandsRoom } from './definitions/commands'
import { userVariablesRoom } from './environment-variables'
import { faultsRoom } from './faults'
import { magicPromptsRoom } from './magic-prompts'
import { mcpServersRoom } from './mcp-servers'
import { providersRoom } from './models/providers'
import { smallModelRoom } from './models/small-model'
import { openCodeProgramRoom } from './opencode-program'
import { openCodeSwitchesRoom } from './opencode-switches'
import { pluginsRoom } from './plugins/plugins'
import { skillCatalogRoom } from './skills/skill-catalog'
import { skillsRoom } from './skills/skills'
import { snippetsRoom } from './snippets/snippets'

const rooms = [
  agentsRoom,
  commandsRoom,
  faultsRoom,
  // The calls of the catalogue have names that a skill could have, so it comes first.
  skillCatalogRoom,
  skillsRoom,
  mcpServersRoom,
  pluginsRoom,
  snippetsRoom,
  magicPromptsRoom,
  smallModelRoom,
  providersRoom,
  openCodeSwitchesRoom,
  openCodeProgramRoom,
  behaviorRoom,
  userVariablesRoom,
]

/** What the application changes of OpenCode's configuration, in OpenCode's own files, and what this server keeps beside it. */
export const configRoom: Room = (routes, services) => {
  for (const room of rooms) room(routes, services)
}
