import remend, { INCOMPLETE_IMAGE_PLACEHOLDER } from 'remend'

/**
 * Closes what a text that is still being written leaves open, so that its last words already look as they will: "**bo" is bold,
 * half a link is its text, and the first row of a table is a table.
 */
export function completePartialText(text: string): string {
  const completed = remend(completeTable(completeDisclosure(dropHalfMarks(text))), {
    linkMode: 'text-only',
    // These completions would change how a finished text looks, and the answer would jump when it ends.
    comparisonOperators: false,
    singleTilde: false,
    // HTML shows as text.
    htmlTags: false,
  })
  return completed.endsWith(`(${INCOMPLETE_IMAGE_PLACEHOLDER})`) ? completed.slice(0, completed.lastIndexOf('![')) : completed
}

/** Marks with nothing behind them yet, the box of a task, and a link's text before its address. */
function dropHalfMarks(text: string): string {
  return text
    .replace(/(^|\n)([ \t]*(?:[-*+]|\d+[.)]) +)\[[ x]?\]?$/i, '$1$2')
    .replace(/(^|\s)(?:\*{1,3}|_{1,3}|`{1,2}|~{1,2}|\${1,2})$/, '$1')
    .replace(/!\[[^[\]]*\]$/, '')
    .replace(/(^|[^\]\\])\[([^[\]]{2,})\]$/, '$1$2')
}

/** A block of its own from "<details" on, not only once its title has ended. */
function completeDisclosure(text: string): string {
  if (!/^ {0,3}<details[\s>]/i.test(text) || /<\/summary>/i.test(text)) return text
  const title = /<summary>([^<]*)/i.exec(text)?.[1] ?? ''
  return `<details><summary>${title}</summary>`
}

/** The row of dashes makes a table; until it is complete, its columns are taken from the row above. */
function completeTable(text: string): string {
  const rows = /^( {0,3}\|[^\n]*)(?:\n([ \t|:-]*))?$/.exec(text)
  if (!rows) return text
  const [, written = '', delimiter = ''] = rows
  const header = written.trim() === '|' ? '' : written.replace(/\|?[ \t]*$/, '|')
  const columns = Math.max(0, header.replace(/\\\|/g, '').split('|').length - 2)
  const isComplete = delimiter.split('|').length - 2 >= columns && /-:?\s*\|\s*$/.test(delimiter)
  return isComplete ? text : `${header}\n|${' - |'.repeat(columns)}`
}
