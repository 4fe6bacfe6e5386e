import { digestText } from '../text-digest'
import type { MarkdownSegment } from './segment-markdown'

/** Without those that need no end, or that the browser ends by itself before the next block. */
const tag =
  /<(\/?)(?!(?:area|br|col|dd|dt|embed|hr|img|input|li|link|meta|option|p|source|t[dhr]|tbody|tfoot|thead|track|wbr)\b)[a-z][\w-]*(?=[\s/>])[^<>]*?(\/?)>/gi
const withoutTags = /<!--[\s\S]*?(?:-->|$)|<(script|style)\b[\s\S]*?<\/\1\s*>/gi

/** HTML may begin in one block and end in a later one. Only together they can be rendered. */
export function joinOpenHtml(text: string, segments: readonly MarkdownSegment[]): readonly MarkdownSegment[] {
  const joined: MarkdownSegment[] = []
  let start = -1
  let depth = 0
  segments.forEach((segment, index) => {
    if (/^ {0,3}<[a-z/]/i.test(text.slice(segment.start, segment.start + 5))) {
      const markup = text.slice(segment.start, segment.end).replace(withoutTags, '')
      for (const [, isEnd, isEmpty] of markup.matchAll(tag)) if (!isEmpty) depth = Math.max(0, depth + (isEnd ? -1 : 1))
    }
    if (start < 0 && depth === 0) return void joined.push(segment)
    if (start < 0) start = segment.start
    if (depth > 0 && index < segments.length - 1) return
    joined.push({ start, end: segment.end, fingerprint: digestText(text.slice(start, segment.end).replace(/\n+$/, '')) })
    start = -1
    depth = 0
  })
  return joined
}
