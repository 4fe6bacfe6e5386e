import type { ConfigEntry } from '@opencode/client'
import { askOpenCode } from '../../opencode/ask-opencode'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import { findTarget } from '../places'
import { commandKind, findDefinitions } from './definitions'

/** These commands come with OpenCode. The user's own version replaces them, and deleting that brings them back. */
export const builtInCommands = new Set(['init', 'review'])

/** What a command tells the agent. OpenCode lists only names; null: nobody else knows its text, as with those of plugins. */
export async function readCommandText(openCode: OpenCodeLink, directory: string | null, name: string): Promise<string | null> {
  const { places } = await findTarget(directory)
  const [definition] = await findDefinitions(commandKind, places, name).catch(() => [])
  if (definition) return typeof definition.fields.template === 'string' ? definition.fields.template : ''
  // OpenCode may have configurations from elsewhere, too.
  const entries = await askOpenCode<ConfigEntry[]>(openCode, '/api/config', { directory })
  const texts = entries.flatMap((entry) => (entry.type === 'document' ? (entry.info.commands?.[name]?.template ?? []) : []))
  return texts.at(-1) ?? null
}
