/*
 * Defines the tool that shows a page of the agent and, if asked, holds the call open until the
 * user has answered. The description tells the agent the rules of the page; run only finds the
 * call and hands it to the waiting pages.
 */
import { z } from 'zod'
import { defineTool } from './agent-tool'

/**
 * The agent reads this text as it stands. A backslash at the end of a line joins it to the next,
 * so that each point stays one line.
 */
const description = `Shows an HTML page of your own in the conversation: a chart, a table, a mock-up, or a choice for the user to make.
- The page has no network and no storage: write all scripts and styles into it. Links to the web open outside.
- PNG, JPEG, GIF and WebP files of the workspace can be named by their path, in src attributes and in url().
- Take colours from these CSS variables, which follow the user's theme: --background, --foreground, --muted, --muted-foreground, --card, \
--card-foreground, --border, --primary, --primary-foreground, --destructive, --warning, --success, --info, --code-background, \
--code-foreground, --chart-1 to --chart-7; also --radius, --font-sans, --font-mono. Plain text, tables and buttons are styled already.
- The frame is about 700 px wide, less on phones, and grows with the content: do not size anything by the viewport's height.
- With awaitAnswer the call waits until the page calls morvalen.submit(summary, data?) from a click: summary is the choice in a few words, \
data any JSON. If the user writes a message instead, you get answered: false. The page can read morvalen.waiting and morvalen.answer \
(the data); the window event "morvalen:answer" tells of their change.`

export const render = defineTool({
  name: 'render',
  description,
  enabledBy: 'agentRenderToolEnabled',
  input: z.object({ html: z.string().trim().min(1), title: z.string().trim().min(1), awaitAnswer: z.boolean().optional() }),
  async run({ title, awaitAnswer }, { services, findCall, signal }) {
    const call = await findCall()
    // A page belongs to a call in a session. When no event has told of such a call within the
    // waits of findCall, there is nothing to tie it to, and the agent gets this text as an error.
    if (!call) throw new Error('A page shows only when this tool is called directly, not from a script.')
    // Without awaitAnswer the call ends at once. With it, the result holds the outcome, also when
    // the user wrote a message instead, and an aborted request makes it fail.
    return awaitAnswer ? { ok: true, answer: await services.pages.wait({ ...call, title }, signal) } : { ok: true }
  },
})
