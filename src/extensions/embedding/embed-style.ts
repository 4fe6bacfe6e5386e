/** Answers by what a reference is replaced; null leaves it as it is. */
type Embed = (reference: string) => Promise<string | null>

const string = String.raw`"(?:[^"\\\n]|\\[^])*"|'(?:[^'\\\n]|\\[^])*'`
const references = new RegExp(String.raw`/\*[^]*?\*/|@import\s+(${string})|url\(\s*(${string}|(?:[^\s"'()\\]|\\[^])*)\s*\)|${string}`, 'gi')

/** A style sheet whose pictures, fonts and imports are parts of it. */
export async function embedStyle(text: string, embed: Embed): Promise<string> {
  const found = [...text.matchAll(references)].filter(([, imported, address]) => imported ?? address)
  const replacements = await Promise.all(
    found.map(async ([, imported, address]) => {
      const embedded = await embed(unescape((imported ?? address)!))
      return embedded === null ? null : `${imported ? '@import ' : ''}url(${JSON.stringify(embedded)})`
    }),
  )
  let [result, end] = ['', 0]
  for (const [index, match] of found.entries()) {
    const replacement = replacements[index]
    if (replacement == null) continue
    result += text.slice(end, match.index) + replacement
    end = match.index + match[0].length
  }
  return result + text.slice(end)
}

function unescape(written: string): string {
  const text = /^["']/.test(written) ? written.slice(1, -1) : written
  return text.replace(/\\(?:([0-9a-f]{1,6})\s?|(\r\n|[^]))/gi, (_all, code: string | undefined, letter: string) => {
    if (code) return String.fromCodePoint(Math.min(parseInt(code, 16), 0x10ffff))
    return /[\r\n]/.test(letter) ? '' : letter
  })
}
