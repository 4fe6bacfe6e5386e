import { isMentionBoundary } from './mentions'

/** `mode`: only what isn't "primary" can be called in. */
export type CallableAgent = { name: string; mode?: string | null }
export type AgentMention = { name: string; source: { value: string; start: number; end: number } }

/** The agent that a prompt calls in with "@". Of several, the one that comes first in the list. */
export function parseAgentMention(text: string, agents: readonly CallableAgent[]): { sanitizedText: string; mention: AgentMention | null } {
  const candidates = text.includes('@') ? agents.filter(({ mode }) => mode && mode !== 'primary') : []
  for (const { name } of candidates) {
    // "@review-notes.md" and "@review/plan.md" are files.
    const pattern = new RegExp(`@${name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}(?![\\w/]|[.-]\\w)`, 'gi')
    for (const { 0: value, index: start } of text.matchAll(pattern)) {
      if (!isMentionBoundary(text, start)) continue
      return { sanitizedText: text, mention: { name, source: { value, start, end: start + value.length } } }
    }
  }
  return { sanitizedText: text, mention: null }
}
