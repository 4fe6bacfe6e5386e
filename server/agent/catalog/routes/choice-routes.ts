import { resolve } from 'node:path'
import { homedir } from 'node:os'
import type { ReferenceInfo } from '@opencode-ai/client'
import { ApiError } from '../../http/errors'
import { pathPart } from '../../http/input'
import type { AgentLocation, RouteGroup } from '../../kernel'
import { readAgents } from '../agents'
import { located } from '../answers'
import { readCommands } from '../commands'
import { projectFolders, readConfigDocuments, readConfigEntries } from '../config-documents'
import { integrationsOf } from '../integrations'
import { readModels } from '../models'
import { readSkills } from '../skills'

/** What there is to choose from in a folder: agents, commands, skills, models and references. */
export const choiceRoutes: RouteGroup = (routes, kernel) => {
  const integrations = integrationsOf(kernel)
  const models = async (location: AgentLocation) => readModels(location, await integrations.connected())

  routes.get('/api/agent', located(kernel, readAgents))
  routes.get('/api/agent/:id', located(kernel, async (location, context) => {
    const agentID = pathPart(context, 'id')
    const agent = (await readAgents(location)).find((candidate) => candidate.id === agentID)
    if (!agent) throw new ApiError('AgentNotFoundError', `There is no agent ${agentID}.`, { agentID })
    return agent
  }))

  routes.get('/api/command', located(kernel, readCommands))
  routes.get('/api/skill', located(kernel, (location) => readSkills(location, kernel.dataDirectory)))
  routes.get('/api/reference', located(kernel, readReferences))
  routes.get('/api/config', async (context) => context.json(await readConfigEntries(await kernel.locationOf(context.req.raw))))

  routes.get('/api/model', located(kernel, async (location) => (await models(location)).models))
  routes.get('/api/model/default', located(kernel, async (location) => (await models(location)).default))

  routes.get('/api/provider', located(kernel, async (location) => (await models(location)).providers))
  routes.get('/api/provider/:id', located(kernel, async (location, context) => {
    const providerID = pathPart(context, 'id')
    const provider = (await models(location)).providers.find((candidate) => candidate.id === providerID)
    if (!provider) throw new ApiError('ProviderNotFoundError', `There is no provider ${providerID}.`, { providerID })
    return provider
  }))
}

/** Folders that the configuration names for agents to look into. Repositories would have to be fetched first. */
async function readReferences(location: AgentLocation): Promise<ReferenceInfo[]> {
  const named = (await readConfigDocuments(location)).flatMap((document) => Object.entries(document.references ?? {}))
  const root = projectFolders(location)[0]!
  return [...new Map(named)].flatMap(([name, reference]) => {
    const local = typeof reference === 'string' ? { path: reference } : reference
    if (!('path' in local) || /^(https?|ssh|git)[:@]/.test(local.path)) return []
    const { description, hidden } = local as { description?: string; hidden?: boolean }
    const path = local.path.startsWith('~/') ? resolve(homedir(), local.path.slice(2)) : resolve(root, local.path)
    const details = { ...(description ? { description } : {}), ...(hidden === undefined ? {} : { hidden }) }
    return [{ name, path, ...details, source: { type: 'local' as const, path, ...details } }]
  })
}
