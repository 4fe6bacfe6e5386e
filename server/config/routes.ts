import type { ConfigWriteAnswer } from '../../src/contract/config'
import { answerJson, fileCall } from '../files/calls'
import type { Room } from '../services'
import { agentsRoom } from './agents'
import { behaviorRoom } from './behavior'
import { commandsRoom } from './commands'
import { userVariablesRoom } from './environment-variables'
import { magicPromptsRoom } from './magic-prompts'
import { mcpServersRoom } from './mcp-servers'
import { openCodeSwitchesRoom } from './opencode-switches'
import { pluginsRoom } from './plugins'
import { providersRoom } from './models/providers'
import { restartAgent } from './restart-agent'
import { skillCatalogRoom } from './skills/skill-catalog'
import { skillsRoom } from './skills/skills'
import { smallModelRoom } from './models/small-model'
import { snippetsRoom } from './snippets'

const rooms = [
  agentsRoom, commandsRoom,
  // Its calls have names that a skill could have.
  skillCatalogRoom, skillsRoom,
  mcpServersRoom, pluginsRoom, snippetsRoom, magicPromptsRoom,
  smallModelRoom, providersRoom, openCodeSwitchesRoom, behaviorRoom, userVariablesRoom,
]

/** What the application changes of OpenCode's configuration, in OpenCode's own files, and what this server keeps beside it. */
export const configRoom: Room = (routes, services) => {
  for (const room of rooms) room(routes, services)

  routes.http.post('/api/config/reload', fileCall(async () => {
    // An OpenCode at an address of its own was started by somebody else.
    if (services.environment.openCodeUrl !== null) {
      const message = 'Restart your connected OpenCode server to apply the changes.'
      return answerJson({ requiresManualRestart: true, message } satisfies ConfigWriteAnswer)
    }
    await restartAgent(services)
    return answerJson({ requiresReload: true } satisfies ConfigWriteAnswer)
  }))
}
