import { isUtf8 } from 'node:buffer'
import { decodeDamaged } from '../../../src/lib/decode-damaged'

export const decodeText = (bytes: Buffer): string => (isUtf8(bytes) ? bytes.toString() : decodeDamaged(bytes))

/**
 * What git writes of changes, with a letter for each byte: the lines of a file come as they are in it, and not all files are UTF-8. Each
 * hunk is read by itself, so that it is the same text in every patch that has it.
 */
export function decodePatch(raw: string): string {
  return raw
    .split(/(?<=\n)(?=@@|diff --)/)
    .map((part) => {
      const bytes = Buffer.from(part, 'latin1')
      return part.startsWith('@@') ? decodeText(bytes) : bytes.toString()
    })
    .join('')
}
