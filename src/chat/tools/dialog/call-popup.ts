import { opencodeClient } from '../../../runtime/opencode/client'
import type { ToolPart } from '../../../runtime/opencode/records'
import { getCompactedOutputInfo } from '../../../runtime/opencode/tool-calls/finished-tool-output'
import type { ToolOutputPopup } from '../popup'
import { getToolOutputLanguage } from '../tool-input'

/**
 * What a finished call answered, for the dialog. An output that was dropped from memory is fetched for this one look and not
 * put back. Rejects when it can't be had.
 */
export async function loadCallPopup(part: ToolPart, title: string, directory: string): Promise<ToolOutputPopup> {
  const { tool, state } = getCompactedOutputInfo(part) ? await fetchWholePart(part, directory) : part
  if (state.status !== 'completed') throw new Error('The call has no output.')
  const { input, output, attachments } = state
  const picture = attachments?.find(({ mime, url }) => mime.startsWith('image/') && url.startsWith('data:'))
  if (picture) return { open: true, title, content: '', image: { url: picture.url, mimeType: picture.mime } }
  return { open: true, title, content: output, language: getToolOutputLanguage(tool, output, input), metadata: { tool, input } }
}

async function fetchWholePart({ id, sessionID, messageID }: ToolPart, directory: string): Promise<ToolPart> {
  const { parts } = await opencodeClient.getSessionMessage(sessionID, messageID, directory)
  const whole = parts.find((part) => part.id === id)
  if (whole?.type !== 'tool' || getCompactedOutputInfo(whole)) throw new Error('The message came without the output.')
  return whole
}
