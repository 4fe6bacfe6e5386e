/*
 * Turns network captures and notebooks into plain text files that keep their names. Both are
 * parsed as JSON first: a capture is rebuilt by redactHarValue with its secrets replaced and
 * printed with indentation, while a notebook becomes markdown cell by cell, its outputs summarised
 * by describeOutput.
 */
import { isRecord } from '../../../lib/is-record'
import { parseJson } from '../../../lib/parse-json'
import { omittedBody, redactedValue, redactUrlSecrets, secretNamePattern } from '../../../lib/redact-secrets'

/** A capture that cannot be read cannot be freed of its secrets, and gives nothing; a notebook then goes as it is. */
export async function convertTextAttachment(file: File, kind: 'har' | 'ipynb'): Promise<File | undefined> {
  const source = await file.text()
  const value = parseJson(source)
  if (kind === 'har' && value === undefined) return undefined
  const text = kind === 'har' ? `${JSON.stringify(redactHarValue(value), null, 2)}\n` : (notebookToMarkdown(value, file.name) ?? source)
  return new File([text], file.name, { type: 'text/plain' })
}

// ---- captures of network traffic

/** Headers whose value is an address. */
const addressHeaders = /^(?:location|referer)$/i

/**
 * Builds a redacted copy from the top down. The tests on the key come before those on the type, so
 * a matching name replaces whatever it holds, even an object or list. List elements are visited
 * without a key and are judged by their own fields.
 */
function redactHarValue(value: unknown, key = ''): unknown {
  if (secretNamePattern.test(key)) return redactedValue
  // Cookie values are replaced whatever the cookie is called; its other fields stay.
  if (key === 'cookies' && Array.isArray(value))
    return value.map((cookie) => (isRecord(cookie) ? { ...cookie, value: redactedValue } : cookie))
  if (key === 'text' || key === 'encoding') return omittedBody
  if (typeof value === 'string') return key === 'url' || key === 'redirectURL' ? redactUrlSecrets(value) : value
  if (Array.isArray(value)) return value.map((element) => redactHarValue(element))
  if (!isRecord(value)) return value
  // For { name: "Location", value: … } the value is visited under the key "url" and so goes
  // through redactUrlSecrets.
  const name = typeof value.name === 'string' ? value.name : ''
  // The value of a header or parameter is treated as if it stood under its name.
  const valueKey = secretNamePattern.test(name) ? name : addressHeaders.test(name) ? 'url' : 'value'
  return Object.fromEntries(
    Object.entries(value).map(([field, held]) => [field, redactHarValue(held, field === 'value' ? valueKey : field)]),
  )
}

// ---- notebooks

function notebookToMarkdown(notebook: unknown, filename: string): string | undefined {
  // Without a list of cells the caller falls back to the source text.
  if (!isRecord(notebook) || !Array.isArray(notebook.cells)) return undefined
  const kernel = isRecord(notebook.metadata) ? notebook.metadata.kernelspec : undefined
  const language = isRecord(kernel) && typeof kernel.language === 'string' ? kernel.language : ''
  // The index counts skipped cells too, so headings match positions in the notebook: a raw second
  // cell leaves 1 and 3.
  const blocks = notebook.cells.flatMap((cell: unknown, index) => {
    if (!isRecord(cell)) return []
    if (cell.cell_type === 'markdown') return [`## Markdown cell ${index + 1}`, textOf(cell.source)]
    if (cell.cell_type !== 'code') return []
    const outputs = Array.isArray(cell.outputs) ? cell.outputs.filter(isRecord).flatMap(describeOutput).filter(Boolean) : []
    return [
      `## Code cell ${index + 1}`,
      `\`\`\`${language}\n${textOf(cell.source)}\n\`\`\``,
      ...(outputs.length > 0 ? ['### Output', ...outputs] : []),
    ]
  })
  return `${[`# Notebook: ${filename}`, ...blocks].join('\n\n')}\n`
}

/**
 * The first form that holds something wins: printed text, traceback, rich data, then the bare
 * error. Data with text/plain and image/png gives its text and a note naming image/png. Empty
 * strings are filtered out by the caller.
 */
function describeOutput({ text, traceback, data, ename, evalue }: Record<string, unknown>): string[] {
  const printed = textOf(text) || textOf(traceback)
  if (printed) return [printed]
  if (isRecord(data)) {
    const others = Object.keys(data).filter((type) => type !== 'text/plain')
    return [textOf(data['text/plain']), others.length > 0 ? `[Non-text output omitted: ${others.join(', ')}]` : '']
  }
  if (typeof ename !== 'string' && typeof evalue !== 'string') return []
  return [`${textOf(ename) || 'Error'}: ${textOf(evalue)}`.trimEnd()]
}

/** Notebooks keep a text whole or as a list of its lines. */
function textOf(value: unknown): string {
  // Wrapping and flattening treats both forms alike: ["a\n", "b\n"] becomes "a\nb". Anything that
  // isn't a string is dropped, so a missing value gives an empty text.
  return [value]
    .flat()
    .filter((piece) => typeof piece === 'string')
    .join('')
    .trimEnd()
}
