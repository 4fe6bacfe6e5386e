import { useCommandsStore } from '../../config/catalogues/commands-store'
import { isRecord } from '../../lib/is-record'
import { withoutNamedFiles } from '../../lib/prompt/without-named-files'
import type { FilePart, MessageRecord, PartRecord } from '../../runtime/opencode/records'
import { readPrompt } from './prompt-messages'

/** Shorter templates may well begin a sentence of the user's. */
const shortestTemplate = 20

/** What the user typed and attached: a command as "/ship v2", although the agent got all that its template says. */
export function readTypedPrompt(message: MessageRecord, parts: readonly PartRecord[] | undefined): { text: string; files: FilePart[] } {
  const { text, files: sent } = readPrompt(parts)
  const files = withoutNamedFiles(text, sent, ({ url, origin = url }) => origin)
  const { command } = message.metadata ?? {}
  if (isRecord(command) && typeof command.name === 'string')
    return { text: `/${command.name} ${String(command.arguments ?? '')}`.trim(), files }
  const { commandsByDirectory } = useCommandsStore.getState()
  const commands = Object.values(commandsByDirectory).flat()
  return { text: recognizeCommand(text, commands) ?? text, files }
}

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
