/*
 * Packs two small files with fflate, then falsifies single numbers or cuts the archive short, to
 * see that the reader refuses what contradicts itself.
 */
import { strToU8, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { readZipArchive } from './zip-archive'

const paths = ['a.txt', 'b.txt']
const text = 'x'.repeat(10_000)
const pack = (level: 0 | 9) => Buffer.from(zipSync(Object.fromEntries(paths.map((path) => [path, strToU8(text)])), { level }))

/** Writes a number into what the archive says of its last file. */
function claim(archive: Buffer, place: number, value: number): Buffer {
  // The last such mark opens the directory entry of `b.txt`, and `place` counts from there. The
  // buffer itself is changed.
  archive.writeUInt32LE(value, archive.lastIndexOf('PK\x01\x02', undefined, 'latin1') + place)
  return archive
}
const [packedSize, size, start] = [20, 24, 42]

test.each([0, 9] as const)('reads what is wanted of an archive (level %i)', async (level) => {
  const files = await readZipArchive(pack(level), (path) => path === 'b.txt')
  expect([...files].map(([path, content]) => [path, Buffer.from(content).toString()])).toEqual([['b.txt', text]])
})

// In the third case both files begin at 0. Stored, they claim 10,000 + 12,000 = 22,000 bytes, but
// the archive has only little more than 20,000.
test.each([
  ['a file that grows beyond what was said', claim(pack(9), size, 1)],
  ['a copy that is larger than what was said', claim(pack(0), size, 1)],
  ['files that are larger together than the archive', claim(claim(pack(0), start, 0), packedSize, 12_000)],
  ['a place outside', claim(pack(9), start, 0x7fffffff)],
  ['half an archive', pack(9).subarray(0, 60)],
  ['nothing', Buffer.alloc(0)],
])('refuses %s', async (_name, archive) => {
  await expect(readZipArchive(archive, () => true)).rejects.toThrow()
})
