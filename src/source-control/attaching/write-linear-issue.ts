/*
 * Turns a Linear issue into quoted text: the facts that identify it, then its description with
 * parent and sub-issues, then its comments.
 */
import type { LinearIssue } from '../../contract/linear'
import { longestDescription, writeQuoted, writeWords } from './write-item'

/** An issue of Linear as the agent reads it. */
export function writeLinearIssue({ identifier, title, url, state, description, comments, subIssues, parent }: LinearIssue): string {
  // JSON.stringify keeps the title on one line, since a line break in it comes out escaped.
  const facts = [`Attached Linear issue ${identifier}: ${JSON.stringify(title)}`, url, `State: ${state.name}`]
  const parts = [
    writeWords(description, longestDescription) || '(no description)',
    ...(parent ? [`Part of ${parent.identifier}: ${parent.title}`] : []),
    ...(subIssues.length > 0
      ? [`Its parts:\n${subIssues.map((part) => `- ${part.identifier} (${part.state.name}): ${part.title}`).join('\n')}`]
      : []),
  ]
  return writeQuoted(facts, parts, {
    comments: comments.map(({ user, createdAt, body }) => {
      return { text: `@${user?.displayName ?? 'unknown'}, ${createdAt}:\n${writeWords(body)}`, at: createdAt }
    }),
  })
}
