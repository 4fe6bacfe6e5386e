/*
 * Answers one tool request with a server and a transport built just for it, so nothing is kept
 * between requests. A listing is read from the manifest; a call goes as a POST to the extension's
 * service, whose answer comes back as text.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { readJsonBody } from '../http/body'
import type { Extension } from './installed'
import type { RunningServices } from './running-services'

/** One request of the Model Context Protocol. `extension` is null once its tools may not be used any more. */
export async function answerToolRequest(
  request: Request,
  id: string,
  extension: Extension | null,
  running: RunningServices,
): Promise<Response> {
  const tools = extension?.manifest.contributes.tools ?? []
  const server = new Server({ name: id, version: extension?.guest.version ?? '0' }, { capabilities: { tools: {} } })
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: tools.map(({ name, title, description, input }) => ({ name, title, description, inputSchema: input as { type: 'object' } })),
  }))
  // Failures become a result with isError instead of a protocol error, so the agent can read the
  // reason.
  server.setRequestHandler(CallToolRequestSchema, async ({ params: { name, arguments: input = {} } }) => {
    try {
      // The name becomes part of the path below, so only names that the manifest declares get that
      // far.
      if (!extension || !tools.some((tool) => tool.name === name))
        throw new Error(`There is no tool ${name}, or its extension is switched off.`)
      const answer = await running.request(
        extension,
        { method: 'POST', path: `/tools/${name}`, body: JSON.stringify(input) },
        request.signal,
      )
      return { content: [{ type: 'text', text: answer.body }], isError: answer.status >= 400 }
    } catch (error) {
      return { content: [{ type: 'text', text: (error as Error).message }], isError: true }
    }
  })
  // Without a generator of session ids the transport is stateless, which fits a server that lives
  // for one request.
  const transport = new WebStandardStreamableHTTPServerTransport({ sessionIdGenerator: undefined })
  await server.connect(transport)
  return transport.handleRequest(request, { parsedBody: await readJsonBody(request) })
}
