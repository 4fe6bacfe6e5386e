// JSON whose whole numbers keep all their digits, as ids need them: what is too long for a number becomes a bigint.

/** No text of a document begins so. */
const mark = '\u0000long:'

const writtenMark = /"\\u0000long:(-?\d+)"/g

/** Texts are matched to be passed over. */
const longNumber = /"(?:[^"\\]|\\.)*"|(?<![\d.eE+-])-?\d{16,}(?![\d.eE])/g

/** As JSON.parse, with the same errors. */
export function parseWholeJson(text: string): unknown {
  const data: unknown = JSON.parse(text)
  if (!/\d{16}/.test(text)) return data
  const marked = text.replace(longNumber, (found) => (found.startsWith('"') ? found : JSON.stringify(mark + found)))
  return JSON.parse(marked, (_, value: unknown) => {
    return typeof value === 'string' && value.startsWith(mark) ? BigInt(value.slice(mark.length)) : value
  })
}

/** The text of such data. */
export function writeWholeJson(data: unknown): string | undefined {
  const text = JSON.stringify(data, (_, value: unknown) => (typeof value === 'bigint' ? `${mark}${value}` : value)) as string | undefined
  return text?.replaceAll(writtenMark, '$1')
}
