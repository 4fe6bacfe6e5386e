/*
 * Answers with two versions of one changed picture as data URLs, so that they can be shown side by
 * side. The route picks the pair of sources, reads both at once and encodes what it gets. A side
 * that is absent, too large or not a plain file becomes null and does not fail the call.
 */
import type { Hono } from 'hono'
import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { ChangedPictures } from '../../src/contract/git-pictures'
import { imageMimeTypeForPath, isImageFile } from '../../src/lib/file-kinds'
import { answerJson } from '../files/calls'
import { HttpFailure } from '../http/failure'
import { readRegularFile } from '../storage/regular-file'
import type { CheckoutFinders } from './changes-routes'
import type { Checkout } from './checkout'
import { startGit } from './start-git'

/** In bytes. */
const largestPicture = 10_000_000

export function enterPictureCalls(http: Hono, { checkoutOf }: CheckoutFinders): void {
  http.get('/api/git/pictures', async (context) => {
    const { path = '', from, staged } = context.req.query()
    if (!isImageFile(path)) throw new HttpFailure(400, 'This is not a picture.')
    const checkout = await checkoutOf(context)
    // Staged compares the last commit with the index, otherwise the index with the disk. With
    // `from` a.png and `path` b.png, staged reads `HEAD:a.png` and `:b.png`.
    const [before, after] = await Promise.all(staged === 'true'
      ? [readStored(checkout, `HEAD:${from ?? path}`), readStored(checkout, `:${path}`)]
      : [readStored(checkout, `:${path}`), readFromDisk(checkout, path)])
    const write = (bytes: Buffer | null) => bytes && `data:${imageMimeTypeForPath(path)};base64,${bytes.toString('base64')}`
    return answerJson({ before: write(before), after: write(after) } satisfies ChangedPictures)
  })
}

/** Null: git has none of that name. */
async function readStored({ root }: Checkout, name: string): Promise<Buffer | null> {
  const git = startGit(root, 'read', ['cat-file', 'blob', name])
  git.stdin.end()
  // Unread output would fill the pipe and git could wait for ever.
  git.stderr.resume()
  const parts: Buffer[] = []
  let size = 0
  const hasEnded = new Promise<number | null>((resolve, reject) => git.on('close', resolve).on('error', reject))
  git.stdout.on('data', (part: Buffer) => {
    size += part.length
    // A killed git closes with the code null, not 0, so the result is null too.
    if (size > largestPicture) git.kill()
    else parts.push(part)
  })
  return (await hasEnded) === 0 ? Buffer.concat(parts) : null
}

/** Never through a link: it may lead out of the repository. */
async function readFromDisk({ root }: Checkout, path: string): Promise<Buffer | null> {
  const place = join(root, path)
  const stats = await lstat(place).catch(() => null)
  // `lstat` sees only the last part of the path; `realpath` also finds linked folders above it.
  if (!stats?.isFile() || stats.size > largestPicture || (await realpath(place)) !== place) return null
  return readRegularFile(place)
}
