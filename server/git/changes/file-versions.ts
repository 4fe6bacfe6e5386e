import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { isPathWithin } from '../../../src/lib/paths'
import { readRegularFile } from '../../storage/regular-file'
import { isMissing } from '../../files/file-failures'
import type { Checkout } from '../checkout'
import { startGit } from '../run/start-git'

/** In bytes. Larger ones count as missing. */
const largestFile = 10_000_000

/** Null: git has none of that name. */
export async function readStored({ root }: Checkout, name: string): Promise<Buffer | null> {
  const git = startGit(root, 'read', ['cat-file', 'blob', name])
  git.stdin.end()
  git.stderr.resume()
  const parts: Buffer[] = []
  let size = 0
  const hasEnded = new Promise<number | null>((resolve, reject) => git.on('close', resolve).on('error', reject))
  git.stdout.on('data', (part: Buffer) => {
    size += part.length
    if (size > largestFile) git.kill()
    else parts.push(part)
  })
  return (await hasEnded) === 0 ? Buffer.concat(parts) : null
}

/** Never out of the repository, nor through a link that may lead there. */
export async function readFromDisk({ root }: Checkout, path: string): Promise<Buffer | null> {
  const place = join(root, path)
  if (!isPathWithin(place, root)) return null
  const stats = await lstat(place).catch(() => null)
  if (!stats?.isFile() || stats.size > largestFile || (await realpath(place).catch(() => null)) !== place) return null
  // It may have gone between two looks.
  return readRegularFile(place).catch((error: unknown) => (isMissing(error) ? null : Promise.reject(error)))
}

/** In place of a large file git keeps a few lines that name it. Git LFS has those that were fetched beside git's own. */
export async function readLarge(checkout: Checkout, file: Buffer | null): Promise<Buffer | null> {
  const [, name] = /^version https:\/\/git-lfs\.[^]+?\noid sha256:([0-9a-f]{64})\n/.exec(file?.toString('latin1', 0, 200) ?? '') ?? []
  if (!name) return file
  return readFromDisk({ ...checkout, root: checkout.sharedData }, join('lfs/objects', name.slice(0, 2), name.slice(2, 4), name))
}
