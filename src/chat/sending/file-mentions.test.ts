import { expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import { dropMissingServerAttachments, toMentionedAttachment } from './file-mentions'

test('only a file that is known to be gone is left out', async () => {
  vi.spyOn(opencodeClient, 'listLocalDirectory').mockImplementation(async (folder) => {
    if (folder === '/code/src') return [{ path: '/code/src/Kept.ts' }] as never
    throw Object.assign(new Error('No listing'), { reason: folder === '/code/gone' ? 'not-found' : 'forbidden' })
  })
  const mentioned = ['src/kept.ts', 'src/deleted.ts', 'gone/moved.ts', 'locked/unknown.ts'].map((path) => toMentionedAttachment(`/code/${path}`))
  const { sendable, missing } = await dropMissingServerAttachments(mentioned)
  const names = (files: typeof missing) => files.map(({ filename }) => filename)
  expect([names(sendable), names(missing)]).toEqual([['kept.ts', 'unknown.ts'], ['deleted.ts', 'moved.ts']])
})
