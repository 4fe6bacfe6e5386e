/** Code in a fence that nothing in the code can close. */
export function fenceCode(code: string, language = ''): string {
  const longestRun = (code.match(/`+/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 0)
  const marks = '`'.repeat(Math.max(3, longestRun + 1))
  return `${marks}${language.replace(/[^\w+#.-]/g, '')}\n${code}\n${marks}`
}

/** Without HTML comments: what nobody sees where a text was written can't be meant, and has misled agents before. */
export function withoutHiddenWords(text: string): string {
  return text.replace(/<!--[\s\S]*?(-->|$)/g, '').trim()
}

export function quoteLines(text: string): string {
  return text
    .split('\n')
    .map((line) => `> ${line}`)
    .join('\n')
}

/** The name of a file within a sentence. Names may hold any sign: none of them makes the rest of it look like somebody's words. */
export function quoteFileName(name: string): string {
  return /[`\p{Cc}\u2028\u2029]/u.test(name) ? JSON.stringify(name).replace(/[\u2028\u2029]/g, ' ') : `\`${name}\``
}
