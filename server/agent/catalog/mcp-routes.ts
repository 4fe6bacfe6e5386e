/*
 * Serves the list of MCP servers and the requests that add, remove, connect or disconnect one. No
 * connection is made: a server's state is what the configuration says, with the decisions of later
 * requests laid over it. Those decisions are kept in memory for each directory and are not written
 * back, so a restart returns to the configuration.
 */
import type { McpServer } from '@opencode-ai/client'
import { z } from 'zod'
import { ApiError } from '../http/errors'
import { pathPart, readInput } from '../http/input'
import type { AgentLocation, RouteGroup } from '../kernel'
import { done, located } from './answers'
import { readConfigDocuments } from './config-documents'

/**
 * Further settings of a server pass the check, but of the whole input only `disabled` is used
 * afterwards.
 */
const server = z.object({
  config: z.discriminatedUnion('type', [
    z.looseObject({ type: z.literal('local'), command: z.array(z.string()), disabled: z.boolean().optional() }),
    z.looseObject({ type: z.literal('remote'), url: z.string(), disabled: z.boolean().optional() }),
  ]),
})

/** What was decided since the start: servers added or removed, connected or disconnected. */
type Decisions = Map<string, 'on' | 'off' | 'removed'>

const noConnection = 'The demonstration agent cannot connect to MCP servers. Connect OpenCode to use them.'

export const mcpRoutes: RouteGroup = (routes, kernel) => {
  const decisions = new Map<string, Decisions>()

  // A later decision for the same name replaces the earlier one, and the event goes to this
  // directory only.
  const decide = ({ directory }: AgentLocation, name: string, decision: 'on' | 'off' | 'removed') => {
    const local: Decisions = decisions.get(directory) ?? new Map()
    decisions.set(directory, local.set(name, decision))
    kernel.publish('mcp.status.changed', { server: name }, { directory })
  }

  const list = async (location: AgentLocation): Promise<McpServer[]> => {
    const states = new Map<string, 'on' | 'off' | 'removed'>()
    for (const document of await readConfigDocuments(location)) {
      // Documents are read in order, so the last one that names a server decides.
      for (const [name, { disabled }] of Object.entries(document.mcp?.servers ?? {})) states.set(name, disabled ? 'off' : 'on')
    }
    // "removed" has to be remembered as a state. Merely forgetting the server would let the
    // configuration bring it back.
    for (const [name, decision] of decisions.get(location.directory) ?? []) states.set(name, decision)
    return [...states].filter(([, state]) => state !== 'removed').map(([name, state]) => ({
      name, status: state === 'off' ? { status: 'disabled' } : { status: 'failed', error: noConnection },
    }))
  }

  // Gives the name back so that it can be passed straight to `decide`. A removed server counts as
  // unknown until it is put again.
  const known = async (location: AgentLocation, name: string) => {
    const found = (await list(location)).some((candidate) => candidate.name === name)
    if (!found) throw new ApiError('McpServerNotFoundError', `There is no MCP server ${name}.`, { server: name })
    return name
  }

  routes.get('/api/mcp', located(kernel, list))
  routes.get('/api/mcp/resource', located(kernel, () => ({ resources: [], templates: [] })))
  // The name is not looked up here, because this route may add a new server.
  routes.put('/api/mcp/:server', done(kernel, async (location, context) => {
    const { config } = await readInput(context, server)
    decide(location, pathPart(context, 'server'), config.disabled ? 'off' : 'on')
  }))
  routes.delete('/api/mcp/:server', done(kernel, async (location, context) =>
    decide(location, await known(location, pathPart(context, 'server')), 'removed')))
  routes.post('/api/mcp/:server/connect', done(kernel, async (location, context) =>
    decide(location, await known(location, pathPart(context, 'server')), 'on')))
  routes.post('/api/mcp/:server/disconnect', done(kernel, async (location, context) =>
    decide(location, await known(location, pathPart(context, 'server')), 'off')))
}
