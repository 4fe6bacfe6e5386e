import { z } from 'zod'

/** The MCP server under which the agent knows the application's own tools. */
export const agentToolServerName = 'morvalen'
export const agentToolPrefix = `${agentToolServerName}_`

/** The document in which the application shows a page of the agent. It has a content policy of its own. */
export const pageHostPath = '/page-host.html'

/** What the user chose in a page: in a few words, and as the page's own data. */
export const pageAnswer = z.object({ summary: z.string().trim().min(1), data: z.json().default(null) })
export type PageAnswer = z.output<typeof pageAnswer>
