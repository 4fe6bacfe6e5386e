import { EventEmitter, once } from 'node:events'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { perKernel } from './per-kernel'
import { ToolFailure, type Tool } from './tool'

/** A remote MCP server as it was added to the running agent. */
export type RemoteServer = { url: string; headers?: Record<string, string>; timeout?: { execution?: number } }

/** Whoever adds a server for a folder hears of that folder only when its first session begins. */
const longestWait = 2_000
const defaultCallTime = 60_000
/** A server that is gone refuses at once. One on a busy machine may have to load its program first. */
const longestConnecting = 30_000

class RemoteServers {
  readonly #servers = new Map<string, RemoteServer | null>()
  readonly #changes = new EventEmitter().setMaxListeners(0)

  /** Null: it is switched off. */
  set(directory: string, name: string, server: RemoteServer | null): void {
    this.#servers.set(`${directory}\0${name}`, server)
    this.#changes.emit('change')
  }

  async find(directory: string, name: string): Promise<RemoteServer | null> {
    const key = `${directory}\0${name}`
    const signal = AbortSignal.timeout(longestWait)
    while (!this.#servers.has(key) && (await once(this.#changes, 'change', { signal }).catch(() => null)));
    return this.#servers.get(key) ?? null
  }
}

export const remoteServersOf = perKernel(() => new RemoteServers())

/** Connects for one piece of work. */
export async function withMcpClient<Result>({ url, headers }: RemoteServer, work: (client: Client) => Promise<Result>): Promise<Result> {
  const [{ Client }, { StreamableHTTPClientTransport }] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/client/streamableHttp.js'),
  ])
  const client = new Client({ name: 'morvalen-demonstration', version: '1' })
  try {
    await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }), { timeout: longestConnecting })
    return await work(client)
  } finally {
    await client.close()
  }
}

export function mcpTool<Input extends Record<string, unknown>>(serverName: string, name: string): Tool<Input> {
  return async (input, call) => {
    await call.allow({ action: `${serverName}_${name}`, resources: ['*'], save: ['*'] })
    const server = await remoteServersOf(call.run.kernel).find(call.directory, serverName)
    if (!server) throw new ToolFailure(`The MCP server ${serverName} is not connected.`, 'mcp.unavailable')
    const options = { signal: call.signal, timeout: server.timeout?.execution ?? defaultCallTime }
    const { content, isError } = await withMcpClient(server, (client) => client.callTool({ name, arguments: input }, undefined, options))
    const parts = content as { text?: string; data?: string; mimeType?: string }[]
    const text = parts.flatMap((part) => part.text ?? []).join('\n')
    if (isError) throw new ToolFailure(text, 'mcp.failed')
    const files = parts.flatMap(({ data, mimeType: mime }) => {
      return data && mime ? { type: 'file' as const, uri: `data:${mime};base64,${data}`, mime } : []
    })
    return files.length > 0 ? { text, files } : { text }
  }
}
