import { getToolDisplayInfo } from '../../chat/tools/tool-registry'
import type { MessageWithParts } from '../../runtime/opencode/records'

/** Longer ones don't fit in a line. */
const mostCharacters = 200

/** What a message says, in one line. */
export function summarizeMessage({ info, parts }: MessageWithParts): string {
  const texts = parts.flatMap((part) => {
    if (part.type === 'text') return part.text
    if (part.type === 'tool') return getToolDisplayInfo(part.tool).displayName
    return part.type === 'file' ? (part.filename ?? part.mime) : []
  })
  const own =
    describeChoice(info) ?? (info.role === 'compaction' ? info.summary : 'text' in info ? info.text : 'command' in info ? info.command : '')
  return [own, ...texts]
    .map((text) => text.slice(0, mostCharacters))
    .join(' · ')
    .replaceAll(/\s+/g, ' ')
    .replace(/^ · /, '')
    .slice(0, mostCharacters)
    .trim()
}

/** What the session went over to. */
function describeChoice(info: MessageWithParts['info']): string | null {
  if (info.role === 'agent-switched') return info.agent
  if (info.role === 'location-switched') return info.directory
  return info.role === 'model-switched'
    ? [`${info.model.providerID}/${info.model.id}`, info.model.variant].filter(Boolean).join(' · ')
    : null
}

/** The record without the data of pictures and files, which would freeze the window. */
export function withoutData(message: MessageWithParts): unknown {
  return JSON.parse(
    JSON.stringify(message, (_, value: unknown) => {
      return typeof value === 'string' && value.startsWith('data:') && value.length > 100 ? `${value.slice(0, 60)}…` : value
    }),
  )
}
