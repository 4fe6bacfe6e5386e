/*
 * Answers one MCP request by building a server and a transport for it alone, which either list the
 * enabled tools or run one of them. Both handlers share the set of tools read from the settings at
 * the start, so a tool that is switched off is neither listed nor found by a call. Whatever a call
 * throws comes back as the text of a result.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { agentToolServerName } from '../../src/contract/agent-tools'
import { readJsonBody } from '../http/body'
import { type AgentToolContext, AnswerWithPicture } from './agent-tool'
import { folderHeader } from './offer-tools'
import type { OpenCalls } from './open-calls'
import { enabledTools } from './tool-table'

/** One request of the Model Context Protocol. Nothing is kept between two of them. */
export async function answerMcpRequest(request: Request, services: AgentToolContext['services'], calls: OpenCalls): Promise<Response> {
  const server = new Server({ name: agentToolServerName, version: services.environment.version }, { capabilities: { tools: {} } })
  const tools = enabledTools(services.settings)
  // The header was written with encodeURIComponent. Without it the folder is '', which a tool sees
  // as undefined.
  const folder = decodeURIComponent(request.headers.get(folderHeader) ?? '')

  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: tools.map(({ name, description, input }) => ({ name, description, inputSchema: z.toJSONSchema(input) as { type: 'object' } })),
  }))
  server.setRequestHandler(CallToolRequestSchema, async ({ params: { name, arguments: given = {} } }) => {
    try {
      const tool = tools.find((candidate) => candidate.name === name)
      if (!tool) throw new Error(`There is no tool ${name}, or the user has switched it off.`)
      const input = tool.input.safeParse(given)
      if (!input.success) throw new Error(z.prettifyError(input.error))
      const result = await tool.run(input.data as never, {
        services,
        folder: folder || undefined,
        // This compares the input as it was sent, not the parsed one: the events carry the raw
        // input, and a trimmed title would no longer match. It runs only when a tool asks for its
        // call, because a claim may wait and uses the call up.
        findCall: () => calls.claim(name, given, folder),
        signal: request.signal,
      })
      if (!(result instanceof AnswerWithPicture)) return { content: [{ type: 'text', text: JSON.stringify(result) }] }
      return {
        content: [
          { type: 'text', text: JSON.stringify(result.answer) },
          { type: 'image', ...result.picture },
        ],
      }
    } catch (error) {
      // With isError the agent reads the message as the tool's result and can correct its input.
      return { content: [{ type: 'text', text: (error as Error).message }], isError: true }
    }
  })

  const transport = new WebStandardStreamableHTTPServerTransport({ sessionIdGenerator: undefined })
  await server.connect(transport)
  // A body can be read only once, so the transport gets the parsed one.
  return transport.handleRequest(request, { parsedBody: await readJsonBody(request) })
}
