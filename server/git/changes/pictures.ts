/*
 * Serves the two sides of a changed picture as data URLs inside one JSON answer. The query decides
 * which two versions are compared, both are read in parallel, and a side without bytes to show
 * becomes null.
 */
import type { Hono } from 'hono'
import type { ChangedPictures } from '../../../src/contract/git-pictures'
import { imageMimeTypeForPath, isImageFile } from '../../../src/lib/file-kinds'
import { isHarmfulDrawing } from '../../files/drawings'
import { answerJson } from '../../http/answer-json'
import { HttpFailure } from '../../http/failure'
import type { CheckoutFinders } from '../git-calls'
import { requireCommit } from '../history/log'
import { findBase } from '../repository'
import { readFromDisk, readLarge, readStored } from './file-versions'

export function enterPictureCalls(http: Hono, { checkoutOf }: CheckoutFinders): void {
  http.get('/api/git/pictures', async (context) => {
    const { path = '', from, staged, since, commit } = context.req.query()
    if (!isImageFile(path)) throw new HttpFailure(400, 'This is not a picture.')
    const checkout = await checkoutOf(context)
    const { root } = checkout
    // After a rename the earlier version is stored under the old name, so the first side is read
    // by this name and the second by the path.
    const name = from ?? path
    // The first match wins: staged, then since, then commit. With none of them, the index is
    // compared with the disk.
    const readSides = async () => {
      if (staged === 'true') return [readStored(checkout, `HEAD:${name}`), readStored(checkout, `:${path}`)]
      if (since) return [readStored(checkout, `${await requireCommit(root, since)}:${name}`), readFromDisk(checkout, path)]
      if (!commit) return [readStored(checkout, `:${path}`), readFromDisk(checkout, path)]
      const hash = await requireCommit(root, commit)
      return [readStored(checkout, `${await findBase(root, `${hash}^1`)}:${name}`), readStored(checkout, `${hash}:${path}`)]
    }
    const [before = null, after = null] = await Promise.all((await readSides()).map(async (side) => readLarge(checkout, await side)))
    const type = imageMimeTypeForPath(path)
    const write = (bytes: Buffer | null) => {
      // An SVG found harmful is answered as null, just like a missing side, so the reader of the
      // answer cannot tell the two apart.
      const isShown = bytes !== null && !(type === 'image/svg+xml' && isHarmfulDrawing(bytes))
      return isShown ? `data:${type};base64,${bytes.toString('base64')}` : null
    }
    return answerJson({ before: write(before), after: write(after) } satisfies ChangedPictures)
  })
}
