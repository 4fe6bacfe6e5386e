/*
 * Gives agents a tool that passes their actions on to the browser in the window and hands back
 * what it answers. Opening an address and working in a page both go through `askForAddress`, and
 * the origins it let through are remembered by session and agent. For clicks and typing the window
 * gets these origins along with the action and may answer with an address that is not among them,
 * which starts another round. Answers pass a limit on their length before the agent gets them.
 */
import type { SessionInfo } from '@opencode/client'
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { browserActions } from '../../src/contract/browser-control'
import { parseUrl } from '../../src/lib/parse-url'
import { type AgentToolContext, AnswerWithPicture, defineTool, type SessionCall } from '../agent-tools/agent-tool'
import { readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import { askForAddress } from './ask-for-address'

const description = `A browser beside the conversation, which the user sees too. Use it to look at the page you are working on and to try it.
- "open" shows a page in a tab of your own and answers its tabId. To go on to another address, name that tab again.
- "snapshot" reads the page: its text, and its controls with the selectors that "click", "type", "inspect" and "scroll" take. After a change \
of the page take a new one.
- "capture" takes a picture, "resize" gives the page the size of a device, "back" and "forward" go through the tab's history.
Without tabId you work in your own tab; name one of the user's only when they ask you to.`

/**
 * One flat shape serves all actions, and just `action` is required. The descriptions tell the
 * agent which action reads which field; the shape itself doesn't check such pairs.
 */
const input = z.object({
  action: z.enum(browserActions),
  tabId: z.union([z.string(), z.number()]).optional(),
  url: z.string().optional().describe('open'),
  viewport: z
    .string()
    .optional()
    .describe('open, resize: "phone", "tablet", "laptop", a size like "1024x768", or "fill" for the room there is'),
  selector: z.string().optional().describe('click, type, inspect, scroll; snapshot: only what is in it'),
  text: z.string().optional().describe('click: the label, in place of a selector'),
  value: z.string().optional().describe('type: replaces what the field holds, or chooses this option in a list'),
  submit: z.boolean().optional().describe('type: presses Enter after it'),
  direction: z.enum(['down', 'up', 'top', 'bottom']).optional().describe('scroll'),
})

/** In letters. Whoever shows the page may answer anything, and must not fill the agent's memory. */
const longestAnswer = 200_000

/**
 * Loose, so that further fields of the answer survive the parsing and reach the agent as `about`.
 */
const capture = z.looseObject({ base64: z.base64(), mime: z.string().regex(/^image\/(png|jpeg|webp)$/) })

export const webTool = defineTool({
  name: 'web',
  description,
  enabledBy: 'agentWebToolEnabled',
  input,
  async run({ action, ...parameters }, context) {
    const { services, findCall, signal } = context
    const call = await findCall()
    if (action === 'click' || action === 'type') return limit(await actOnPage(action, parameters, context, call))
    if (action === 'open' && parameters.url) {
      parameters.url = await askForAddress(parameters.url, context, call)
      // What counts is the address that came back from asking, not the one the agent sent. Without
      // a call there is no session to remember it for.
      if (call) permit(await placeOf(call, context), parameters.url)
    }
    const data = await services.browser.ask(`browser.${action}`, parameters, { call, signal })
    if (action !== 'capture') return limit(data)
    const { base64, mime, ...about } = capture.parse(data)
    // The limit measures what is said about the picture; the picture itself goes beside it and
    // isn't counted.
    return new AnswerWithPicture(limit(about), { data: base64, mimeType: mime })
  },
})

/** By session and agent: the sites beyond this machine to which it may send something. */
const permitted = new Map<string, Set<string>>()

function permit(place: string, address: string): void {
  const { origin } = parseUrl(address) ?? {}
  if (origin) permitted.set(place, new Set([...(permitted.get(place) ?? []), origin]))
}

/** The next agent of a session may have stricter rules. */
async function placeOf({ sessionID }: SessionCall, { services }: AgentToolContext): Promise<string> {
  const { agent } = await readOpenCodeData<SessionInfo>(services.openCode, sessionPath(sessionID), null)
  return `${sessionID} ${agent}`
}

/**
 * Forms send what is typed into them, so working in a page takes the same permission as opening it: the user may have opened it, or a link
 * has led there. Only the window knows which page it is at that moment.
 */
async function actOnPage(
  action: 'click' | 'type',
  parameters: object,
  context: AgentToolContext,
  call: SessionCall | null,
): Promise<object> {
  // Without a session a random place stands in, so that such calls share no permissions. It is
  // removed at the end, as nobody could find it again.
  const place = call ? await placeOf(call, context) : randomUUID()
  try {
    // Each round sends the origins permitted so far. If the window names another address, that one
    // is asked about and added, and the action is sent again; an error from asking ends the loop.
    for (;;) {
      const permittedOrigins = [...(permitted.get(place) ?? [])]
      const data = await context.services.browser.ask(
        `browser.${action}`,
        { ...parameters, permittedOrigins },
        { call, signal: context.signal },
      )
      if (!('unpermitted' in data) || typeof data.unpermitted !== 'string') return data
      await askForAddress(data.unpermitted, context, call)
      permit(place, data.unpermitted)
    }
  } finally {
    if (!call) permitted.delete(place)
  }
}

function limit(answer: object): object {
  if (JSON.stringify(answer).length > longestAnswer) throw new Error('The page answered far more than it should. Look at a part of it.')
  return answer
}
