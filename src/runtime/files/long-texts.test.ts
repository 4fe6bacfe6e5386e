/*
 * Sends texts of several pieces through encoding and decoding and compares them whole.
 */
import { expect, it } from 'vitest'
import { decodeUtf8, encodeText } from './long-texts'

it('loses no letter between the pieces of a long text', async () => {
  // The shifts move the piece border through the letters: with `ab` it falls between the halves of
  // an emoji.
  for (const shift of ['', 'a', 'ab', 'abc']) {
    const text = `\uFEFF${shift}${'ü🙂'.repeat(500_000)}`
    const bytes = await (await encodeText(text)).arrayBuffer()
    expect(Buffer.from(text).equals(Buffer.from(bytes))).toBe(true)
    expect((await decodeUtf8(bytes)) === text).toBe(true)
  }
  // The letter begun by 0xc3 is missed only by the closing `decode()`.
  await expect(decodeUtf8(new Uint8Array([0x61, 0xc3]).buffer)).rejects.toThrow()
})
