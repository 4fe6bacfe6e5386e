import type { AgentLocation, RouteGroup } from '../../kernel'
import { readAgents } from '../agents'
import { located } from '../answers'
import { listCommands } from '../commands'
import { readConfigEntries } from '../config-documents'
import { integrationsOf } from '../integrations'
import { readModels } from '../models'
import { readSkills } from '../skills'

/** What there is to choose from in a folder: agents, commands, skills and models. */
export const choiceRoutes: RouteGroup = (routes, kernel) => {
  const integrations = integrationsOf(kernel)
  const models = async (location: AgentLocation) => readModels(location, await integrations.connected())

  routes.get('/api/agent', located(kernel, readAgents))
  routes.get('/api/command', located(kernel, listCommands))
  routes.get(
    '/api/skill',
    located(kernel, (location) => readSkills(location, kernel.dataDirectory)),
  )
  routes.get('/api/config', async (context) => context.json(await readConfigEntries(await kernel.locationOf(context.req.raw))))

  routes.get(
    '/api/model',
    located(kernel, async (location) => (await models(location)).models),
  )
  routes.get(
    '/api/model/default',
    located(kernel, async (location) => (await models(location)).default ?? undefined),
  )

  routes.get(
    '/api/provider',
    located(kernel, async (location) => (await models(location)).providers),
  )
}
