import type { LinearIssue } from '../../contract/linear'
import { withoutHiddenWords } from '../../lib/markdown-text'
import { writeQuoted } from './write-item'

/** An issue of Linear as the agent reads it. */
export function writeLinearIssue({ identifier, title, url, state, description, comments, subIssues, parent }: LinearIssue): string {
  const facts = [`Attached Linear issue ${identifier}: ${JSON.stringify(title)}`, url, `State: ${state.name}`]
  return writeQuoted(facts, [
    withoutHiddenWords(description) || '(no description)',
    ...(parent ? [`Part of ${parent.identifier}: ${parent.title}`] : []),
    ...(subIssues.length > 0
      ? [`Its parts:\n${subIssues.map((part) => `- ${part.identifier} (${part.state.name}): ${part.title}`).join('\n')}`]
      : []),
    ...(comments.length > 0 ? ['--- Comments'] : []),
    ...comments.map(({ user, createdAt, body }) => `@${user?.displayName ?? 'unknown'}, ${createdAt}:\n${withoutHiddenWords(body)}`),
  ])
}
