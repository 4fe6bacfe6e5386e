import { longestPlanTitle } from '../../contract/project-context'
import { summarizeMarkdown } from '../../lib/markdown-summary'

/** A text that is to become a plan. Its title is that of its first heading, if it begins with one; else `otherTitle` or its first words. */
export function splitPlanText(text: string, otherTitle = ''): { title: string; body: string } {
  const [first = '', ...rest] = text.trim().split('\n')
  // A longer line is no title, and one of many thousand spaces would hold up the page.
  const [, heading] = (first.length <= longestPlanTitle && /^#{1,6}[ \t]+(\S.*?)[ \t#]*$/.exec(first.trimEnd())) || []
  const title = summarizeMarkdown(heading ?? (otherTitle.trim() || first))
  return { title: title.slice(0, longestPlanTitle), body: (heading === undefined ? text : rest.join('\n')).trim() }
}
