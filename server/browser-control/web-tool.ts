import { z } from 'zod'
import { browserActions } from '../../src/contract/browser-control'
import { AnswerWithPicture, defineTool } from '../agent-tools/agent-tool'
import { askForAddress } from './ask-for-address'

const description = `A browser beside the conversation, which the user sees too. Use it to look at the page you are working on and to try it.
- "open" shows a page in a tab of your own and answers its tabId. To go on to another address, name that tab again.
- "snapshot" reads the page: its text, and its controls with the selectors that "click", "type", "inspect" and "scroll" take. After a change \
of the page take a new one.
- "capture" takes a picture, "resize" gives the page the size of a device, "back" and "forward" go through the tab's history.
Without tabId you work in your own tab; name one of the user's only when they ask you to.`

const input = z.object({
  action: z.enum(browserActions),
  tabId: z.union([z.string(), z.number()]).optional(),
  url: z.string().optional().describe('open'),
  viewport: z.string().optional().describe('open, resize: "phone", "tablet", "laptop", a size like "1024x768", or "fill" for the room there is'),
  selector: z.string().optional().describe('click, type, inspect, scroll; snapshot: only what is in it'),
  text: z.string().optional().describe('click: the label, in place of a selector'),
  value: z.string().optional().describe('type: replaces what the field holds, or chooses this option in a list'),
  submit: z.boolean().optional().describe('type: presses Enter after it'),
  direction: z.enum(['down', 'up', 'top', 'bottom']).optional().describe('scroll'),
})

/** In letters. Whoever shows the page may answer anything, and must not fill the agent's memory. */
const longestAnswer = 200_000

const capture = z.looseObject({ base64: z.base64(), mime: z.string().regex(/^image\/(png|jpeg|webp)$/) })

export const webTool = defineTool({
  name: 'web',
  description,
  enabledBy: 'agentWebToolEnabled',
  input,
  async run({ action, ...parameters }, context) {
    const { services, findCall, signal } = context
    const call = await findCall()
    if (action === 'open' && parameters.url) parameters.url = await askForAddress(parameters.url, context, call)
    const data = await services.browser.ask(`browser.${action}`, parameters, { call, signal })
    if (action !== 'capture') return limit(data)
    const { base64, mime, ...about } = capture.parse(data)
    return new AnswerWithPicture(limit(about), { data: base64, mimeType: mime })
  },
})

function limit(answer: object): object {
  if (JSON.stringify(answer).length > longestAnswer) throw new Error('The page answered far more than it should. Look at a part of it.')
  return answer
}
