import { HttpFailure } from '../../http/failure'

type ExpandableSnippet = { name: string; aliases: readonly string[]; content: string }

const deepestLevel = 10
const longestText = 4 * 1024 * 1024

/** Not within a word or an address. */
const reference = /(?<![\p{L}\p{N}_/])#([\p{L}\p{N}_-]+)/gu

/**
 * Puts the contents in place of "#name" and "#alias", in the contents themselves too. Of snippets with one name the first
 * counts. What is unknown stays, and so does a snippet within itself.
 */
export function expandSnippets(text: string, snippets: readonly ExpandableSnippet[]): string {
  const contents = new Map<string, string>()
  for (const { name, content } of snippets) if (!contents.has(name)) contents.set(name, content)
  for (const { aliases, content } of snippets) for (const alias of aliases) if (!contents.has(alias)) contents.set(alias, content)

  let length = text.length
  const expand = (part: string, within: readonly string[]): string =>
    part.replace(reference, (whole, word: string) => {
      const name = longestName(word, contents)
      const content = name === null ? undefined : contents.get(name)
      if (name === null || content === undefined || within.includes(content) || within.length === deepestLevel) return whole
      length += content.length
      if (length > longestText) throw new HttpFailure(413, 'The snippets make this text too long.')
      return expand(content, [...within, content]) + word.slice(name.length)
    })
  return expand(text, [])
}

/** "fix-later" may mean the snippet "fix" and what follows it, but not "fi". */
function longestName(word: string, contents: ReadonlyMap<string, string>): string | null {
  for (let end = word.length; end > 0; end = word.lastIndexOf('-', end - 1)) {
    const name = word.slice(0, end)
    if (contents.has(name)) return name
  }
  return null
}
