import { longestPlanTitle } from '../../contract/project-context'
import { summarizeMarkdown } from '../../lib/markdown-summary'

/** A text that is to become a plan. Its title is that of its first heading, if it begins with one; else `otherTitle` or its first words. */
export function splitPlanText(text: string, otherTitle = ''): { title: string; body: string } {
  const [, heading, rest = ''] = /^\s*#{1,6}[ \t]+(\S.*?)[ \t#]*(?:\r?\n([^]*))?$/.exec(text) ?? []
  const title = summarizeMarkdown(heading ?? (otherTitle.trim() || (text.trim().split('\n')[0] ?? '')))
  return { title: title.slice(0, longestPlanTitle), body: (heading === undefined ? text : rest).trim() }
}
