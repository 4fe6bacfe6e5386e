import type { McpServer } from '@opencode/client'
import { z } from 'zod'
import { ApiError } from '../../http/errors'
import { pathPart, readInput } from '../../http/input'
import type { AgentLocation, RouteGroup } from '../../kernel'
import { type RemoteServer, remoteServersOf, withMcpClient } from '../../tools/mcp-servers'
import { done, located } from '../answers'
import { readConfigDocuments } from '../config-documents'

const server = z.object({
  config: z.discriminatedUnion('type', [
    z.looseObject({ type: z.literal('local'), command: z.array(z.string()), disabled: z.boolean().optional() }),
    z.looseObject({
      type: z.literal('remote'),
      url: z.string(),
      disabled: z.boolean().optional(),
      headers: z.record(z.string(), z.string()).optional(),
      timeout: z.object({ execution: z.number().optional() }).optional(),
    }),
  ]),
})

/** What was decided since the start: servers added or removed, connected or disconnected. */
type Decisions = Map<string, 'on' | 'off' | 'removed'>

const noConnection = 'The demonstration agent does not connect to MCP servers that you set up. Connect OpenCode to use them.'

export const mcpRoutes: RouteGroup = (routes, kernel) => {
  const decisions = new Map<string, Decisions>()
  /** By folder and name. */
  const added = new Map<string, RemoteServer | null>()
  const addedAt = (directory: string, name: string) => added.get(`${directory}\0${name}`) ?? null

  const decide = ({ directory }: AgentLocation, name: string, decision: 'on' | 'off' | 'removed') => {
    const local: Decisions = decisions.get(directory) ?? new Map()
    decisions.set(directory, local.set(name, decision))
    remoteServersOf(kernel).set(directory, name, decision === 'on' ? addedAt(directory, name) : null)
    kernel.publish('mcp.status.changed', { server: name }, { directory })
  }

  const list = async (location: AgentLocation): Promise<McpServer[]> => {
    const states = new Map<string, 'on' | 'off' | 'removed'>()
    for (const document of await readConfigDocuments(location)) {
      for (const [name, { disabled }] of Object.entries(document.mcp?.servers ?? {})) states.set(name, disabled ? 'off' : 'on')
    }
    for (const [name, decision] of decisions.get(location.directory) ?? []) states.set(name, decision)
    return Promise.all(
      [...states]
        .filter(([, state]) => state !== 'removed')
        .map(async ([name, state]) => ({
          name,
          status: state === 'off' ? { status: 'disabled' as const } : await tryServer(addedAt(location.directory, name)),
        })),
    )
  }

  const known = async (location: AgentLocation, name: string) => {
    const found = (await list(location)).some((candidate) => candidate.name === name)
    if (!found) throw new ApiError('McpServerNotFoundError', `There is no MCP server ${name}.`, { server: name })
    return name
  }

  routes.get('/api/mcp', located(kernel, list))
  routes.put(
    '/api/experimental/mcp/:server',
    done(kernel, async (location, context) => {
      const { config } = await readInput(context, server)
      const name = pathPart(context, 'server')
      added.set(`${location.directory}\0${name}`, config.type === 'remote' ? config : null)
      decide(location, name, config.disabled ? 'off' : 'on')
    }),
  )
  routes.delete(
    '/api/experimental/mcp/:server',
    done(kernel, async (location, context) => decide(location, await known(location, pathPart(context, 'server')), 'removed')),
  )
  routes.post(
    '/api/experimental/mcp/:server/connect',
    done(kernel, async (location, context) => decide(location, await known(location, pathPart(context, 'server')), 'on')),
  )
  routes.post(
    '/api/experimental/mcp/:server/disconnect',
    done(kernel, async (location, context) => decide(location, await known(location, pathPart(context, 'server')), 'off')),
  )
}

async function tryServer(remote: RemoteServer | null): Promise<McpServer['status']> {
  if (!remote) return { status: 'failed', error: noConnection }
  const connected = withMcpClient(remote, async () => ({ status: 'connected' as const }))
  return connected.catch((error: Error) => ({ status: 'failed', error: error.message }))
}
