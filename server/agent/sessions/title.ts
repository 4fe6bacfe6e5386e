import { titleWordsOf } from '../../../src/lib/prompt/title-words'

const longestTitle = 60

/** A short title for a conversation: the beginning of its first prompt, without markup. Null when there are no words. */
export function titleOf(prompt: string): string | null {
  const plain = titleWordsOf(prompt)
    .replace(/```[\s\S]*?(```|$)/g, ' ')
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/<\/?[a-z][^>]*>/gi, ' ')
  const line = plain
    .split('\n')
    .map((text) =>
      text
        .replace(/^[\s#>*+-]+|`+|\*\*/g, '')
        .replace(/\s+/g, ' ')
        .trim(),
    )
    .find((text) => /[\p{L}\p{N}]/u.test(text))
  if (!line) return null
  const sentence = /^.{12,}?[.!?](?=\s)/u.exec(line)?.[0] ?? line
  const title = cut(sentence).replace(/[\s.,:;!-]+$/, '')
  const first = String.fromCodePoint(title.codePointAt(0) ?? 0)
  return first.toUpperCase() + title.slice(first.length)
}

function cut(text: string): string {
  if (text.length <= longestTitle) return text
  const short = text.slice(0, longestTitle + 1)
  const end = short.lastIndexOf(' ')
  // A word without an end, such as an address, is cut between two characters.
  return end > longestTitle / 2 ? short.slice(0, end) : Array.from(text.slice(0, longestTitle)).join('')
}
