import type { CommandInfo } from '@opencode/client'
import { splitSlashInput } from '../../../src/lib/slash-input'
import { readCommandText } from '../../config/definitions/command-text'
import { expandSnippetsOf } from '../../config/snippets/snippets'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'

/** A message that became a goal may be a command, or have snippets in it: their names say nothing to whoever judges it. */
export async function writeOutObjective(openCode: OpenCodeLink, directory: string, objective: string): Promise<string> {
  const text = await expandSnippetsOf(directory, objective).catch(() => objective)
  const slash = splitSlashInput(text)
  if (!slash) return text
  const commands = await readOpenCodeData<CommandInfo[]>(openCode, '/api/command', directory)
  const meaning = commands.some(({ name }) => name === slash.name) ? await readCommandText(openCode, directory, slash.name) : null
  return meaning ? `${text}\n\n“/${slash.name}” stands for this:\n${meaning}` : text
}
