import { useCommandsStore } from '../../config/catalogues/commands-store'
import { isRecord } from '../../lib/is-record'
import { toFileUrl } from '../../lib/paths'
import { classifyAtMentions } from '../../lib/prompt/mentions'
import type { FilePart, MessageRecord, PartRecord } from '../../runtime/opencode/records'
import { readPrompt } from './prompt-messages'

/** Shorter templates may well begin a sentence of the user's. */
const shortestTemplate = 20

/**
 * What the user typed and attached: a command as "/ship v2", although the agent got all that its template says. Files that the
 * text names aren't attached: they are read again when it is sent again.
 */
export function readTypedPrompt(message: MessageRecord, parts: readonly PartRecord[] | undefined): { text: string; files: FilePart[] } {
  const { text, files: sent } = readPrompt(parts)
  const named = findNamedFiles(text, sent)
  const files = sent.filter((file) => !named.has(addressOf(file)))
  const { command } = message.metadata ?? {}
  if (isRecord(command) && typeof command.name === 'string') return { text: `/${command.name} ${String(command.arguments ?? '')}`.trim(), files }
  const { commandsByDirectory } = useCommandsStore.getState()
  const commands = Object.values(commandsByDirectory).flat()
  return { text: recognizeCommand(text, commands) ?? text, files }
}

/** Of several files with the same end, a mention means the one nearest to the project's folder. */
function findNamedFiles(text: string, files: readonly FilePart[]): ReadonlySet<string> {
  const addresses = files.map(addressOf).filter((address) => address.startsWith('file:')).toSorted((one, other) => one.length - other.length)
  const mentions = classifyAtMentions(text, { knownAgentNames: new Set(), confirmedMentions: new Set() })
  return new Set(mentions.flatMap(({ name }) => {
    const end = withoutLastSlash(toFileUrl(`/${name}`)).slice('file://'.length)
    return addresses.find((address) => address.endsWith(end)) ?? []
  }))
}

const addressOf = ({ url, origin = url }: FilePart) => withoutLastSlash(origin)
const withoutLastSlash = (address: string) => address.replace(/\/$/, '')

/** Not every OpenCode notes from which command a prompt came; then its template tells. */
export function recognizeCommand(text: string, commands: readonly { name: string; template?: string }[]): string | null {
  for (const { name, template = '' } of commands) {
    const filled = template.trim()
    if (filled.replaceAll('$ARGUMENTS', '').trim().length < shortestTemplate) continue
    // What a template has no place for stands behind it.
    const argument = readArgument(text, filled) ?? readArgument(text, `${filled}\n\n$ARGUMENTS`)
    if (argument !== null) return `/${name} ${argument}`.trim()
  }
  return null
}

function readArgument(text: string, template: string): string | null {
  const pieces = template.split('$ARGUMENTS')
  if (pieces.join('').trim() === text) return ''
  const length = (text.length - pieces.join('').length) / (pieces.length - 1)
  const argument = text.slice(pieces[0]!.length, pieces[0]!.length + length)
  return length > 0 && pieces.join(argument) === text ? argument : null
}
