import { isPathWithin, resolvePath } from '../paths'
import { splitSlashInput } from '../slash-input'
import { type CallableAgent, parseAgentMention } from './agent-mention'
import { classifyAtMentions, findPrefixMentions } from './mentions'

/** What the names in a prompt can stand for where it goes. */
export type KnownNames = {
  agents: readonly CallableAgent[]
  skills: readonly string[]
  isCommand(name: string): boolean
  /** What the paths are relative to. */
  folder: string
  /** Paths that the user picked, also outside of the folder. */
  pickedPaths?: readonly string[]
}

/** `isPicked`: the user chose it. The others only look like paths. */
export type MentionedFile = { path: string; isPicked: boolean }

export type PromptNotation = { agent?: string; skills: string[]; files: MentionedFile[] }

/** Whom and what a prompt names, each once. Snippets are put in afterwards: what they name doesn't count. */
export function readPromptNotation(text: string, { agents, skills, isCommand, folder, pickedPaths = [] }: KnownNames): PromptNotation {
  const known = { knownAgentNames: new Set(agents.map(({ name }) => name)), confirmedMentions: new Set(pickedPaths) }
  const files = new Map<string, MentionedFile>()
  for (const { kind, name } of classifyAtMentions(text, known)) {
    const path = resolvePath(folder, name)
    const isPicked = known.confirmedMentions.has(name)
    // A pasted text must not make the server read "@/etc/passwd" or "@../secrets.env" to the model.
    if (kind === 'file' && !files.has(path) && (isPicked || isPathWithin(path, folder))) files.set(path, { path, isPicked })
  }
  const names = new Set(skills)
  const slash = splitSlashInput(text)?.name ?? ''
  const slashSkill = names.has(slash) && !isCommand(slash) ? [slash] : []
  return {
    agent: parseAgentMention(text, agents).mention?.name,
    skills: [...new Set([...findPrefixMentions(text, '$', names).map(({ name }) => name), ...slashSkill])],
    files: [...files.values()],
  }
}

/** Without the empty lines around it. */
export function trimLineBreaks(text: string): string {
  return text.replace(/^\n+/, '').replace(/(?<!\n)\n+$/, '')
}
