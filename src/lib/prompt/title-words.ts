import { pathBaseName } from '../paths'
import { classifyAtMentions } from './mentions'

/** What another project's file is mentioned by, without the file's own name. */
const foldersFromRoot = /(?<=@)(?:[a-z]:)?\/\S*\/(?=[\p{L}\p{N}._])/giu

/** The words of a prompt for a title: of a file that it mentions, the name says enough. */
export function titleWordsOf(prompt: string): string {
  const short = prompt.replace(foldersFromRoot, '')
  const mentions = classifyAtMentions(short, { knownAgentNames: new Set(), confirmedMentions: new Set() })
  return mentions.reduceRight((text, { start, end, name }) => text.slice(0, start) + pathBaseName(name) + text.slice(end), short)
}
