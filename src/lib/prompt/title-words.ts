import { pathBaseName } from '../paths'
import { classifyAtMentions } from './mentions'

/** The words of a prompt for a title: of a file that it mentions, the name says enough. */
export function titleWordsOf(prompt: string): string {
  const mentions = classifyAtMentions(prompt, { knownAgentNames: new Set(), confirmedMentions: new Set() })
  return mentions.reduceRight((text, { start, end, name }) => text.slice(0, start) + pathBaseName(name) + text.slice(end), prompt)
}
