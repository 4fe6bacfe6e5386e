/*
 * Carries the new name of an agent, command or skill into a message without changing the one
 * passed in: a copy comes back. The kind picks one of three branches. Each gathers the places in
 * the text that call the old name, and a shared helper rewrites them behind their first character.
 */
import type { QueueItem } from '../../../src/contract/message-queue'
import type { DraftStarter } from '../../../src/contract/settings'
import { classifyAtMentions, findPrefixMentions } from '../../../src/lib/prompt/mentions'
import { splitSlashInput } from '../../../src/lib/slash-input'

export type Renaming = { kind: 'agent' | DraftStarter['type']; name: string; newName: string }

type Message = Pick<QueueItem, 'text' | 'agentMention' | 'skills'> & { agent?: string }

/** What is yet to be sent follows a new name, as far as it calls what had it. */
export function renameIn<Named extends Message>(message: Named, { kind, name, newName }: Renaming): Named {
  const { text, agent, agentMention, skills } = message
  const names = new Set([name])
  const follow = <Held>(held: Held) => (held === name ? newName : held)
  // The first character of a mention says what it names.
  const replace = (mentions: readonly { start: number; end: number }[]) =>
    mentions.reduceRight((changed, { start, end }) => changed.slice(0, start + 1) + newName + changed.slice(end), text)
  if (kind === 'agent') {
    const mentions = classifyAtMentions(text, { knownAgentNames: names, confirmedMentions: new Set() })
    const calls = mentions.filter((mention) => mention.kind === 'agent')
    return { ...message, text: replace(calls), agent: follow(agent), agentMention: follow(agentMention) }
  }
  // The end counts the slash too, so "fix" gives 0 to 4.
  const slash = splitSlashInput(text)?.name === name ? [{ start: 0, end: name.length + 1 }] : []
  if (kind === 'command') return { ...message, text: replace(slash) }
  // Places must ascend, because they are rewritten from the last one back: with "mend" for "fix",
  // "/fix $fix" becomes "/fix $mend" first, and 0 to 4 still fits.
  return { ...message, text: replace([...slash, ...findPrefixMentions(text, '$', names)]), skills: skills?.map(follow) }
}
