import type { ConfigEntry } from '@opencode/client'
import { askOpenCode } from '../../opencode/ask-opencode'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import { findTarget } from '../places'
import { commandKind, findDefinitionFiles, formerCommandKind } from './definitions'

/** These commands come with OpenCode. The user's own version replaces them, and deleting that brings them back. */
export const builtInCommands = new Set(['init', 'review'])

/** `agent`: who works then in place of the session's own. */
export type CommandMeaning = { text: string; agent?: string }

/**
 * All that files and configurations say of a command: OpenCode lists only names, and which of several counts is for it to know. Null:
 * one of the files can't be read here. None: nobody else knows its text, as with the commands of plugins.
 */
export async function readCommandMeanings(
  openCode: OpenCodeLink,
  directory: string | null,
  name: string,
): Promise<CommandMeaning[] | null> {
  const { places } = await findTarget(directory)
  const kinds = [commandKind, formerCommandKind]
  const files = await Promise.all(kinds.map((kind) => findDefinitionFiles(kind, places, name))).catch(() => null)
  if (!files) return null
  // What OpenCode has read itself may also come from elsewhere.
  const entries = await askOpenCode<ConfigEntry[]>(openCode, '/api/config', { directory })
  const written = entries.flatMap((entry) => (entry.type === 'document' && entry.info.commands?.[name]) || []).toReversed()
  return [...files.flat().map(({ fields }) => fields), ...written].map(({ template, agent }) => ({
    text: typeof template === 'string' ? template : '',
    agent: typeof agent === 'string' && agent ? agent : undefined,
  }))
}

/** What a command tells the agent, as far as anybody but OpenCode knows. */
export async function readCommandText(openCode: OpenCodeLink, directory: string | null, name: string): Promise<string | null> {
  return (await readCommandMeanings(openCode, directory, name))?.[0]?.text ?? null
}
