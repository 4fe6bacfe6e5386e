import { isUtf8 } from 'node:buffer'
import { decodeDamaged } from '../../../src/lib/decode-damaged'

/**
 * What git writes of changes, with a letter for each byte: the lines of a file come as they are in it, and not all files are UTF-8. Each
 * hunk is read by itself, so that it is the same text in every patch that has it.
 */
export function decodePatch(raw: string): string {
  return raw
    .split(/(?<=\n)(?=@@|diff --)/)
    .map((part) => {
      const bytes = Buffer.from(part, 'latin1')
      return part.startsWith('@@') && !isUtf8(bytes) ? decodeDamaged(bytes) : bytes.toString()
    })
    .join('')
}
