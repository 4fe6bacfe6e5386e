/*
 * Pins down how mentioned files are split into sendable and missing ones when a folder lists them,
 * lacks them, is gone or refuses to be listed, with a stub in place of the runtime's listing.
 */
import { expect, test } from 'vitest'
import { setActiveRuntimeApis } from '../../runtime/apis'
import { dropMissingServerAttachments, toMentionedAttachment } from './file-mentions'

test('only a file that is known to be gone is left out', async () => {
  const listDirectory = async (folder: string) => {
    // Listed as `Kept.ts` but mentioned as `kept.ts`: the match has to disregard case.
    if (folder === '/code/src') return { entries: [{ path: '/code/src/Kept.ts' }] }
    throw Object.assign(new Error('No listing'), { reason: folder === '/code/gone' ? 'not-found' : 'forbidden' })
  }
  setActiveRuntimeApis({ files: { listDirectory } } as never)
  const mentioned = ['src/kept.ts', 'src/deleted.ts', 'gone/moved.ts', 'locked/unknown.ts'].map((path) =>
    toMentionedAttachment(`/code/${path}`),
  )
  const { sendable, missing } = await dropMissingServerAttachments(mentioned)
  const names = (files: typeof missing) => files.map(({ filename }) => filename)
  expect([names(sendable), names(missing)]).toEqual([
    ['kept.ts', 'unknown.ts'],
    ['deleted.ts', 'moved.ts'],
  ])
})
