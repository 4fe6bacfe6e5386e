/*
 * Checks which "@" mentions in a text become attachments, and which of those are dropped once
 * their folders have been listed. The folder is "/code" throughout, and "plan" is passed as a name
 * that is no file.
 */
import { expect, test, vi } from 'vitest'
import { opencodeClient } from '../../../runtime/opencode/client'
import { dropMissingServerAttachments, findFileMentions } from './file-mentions'

const attachmentsOf = (text: string, confirmed: string[] = []) => {
  return findFileMentions(text, '/code', confirmed, ['plan']).map(({ attachment }) => attachment)
}

test('each mentioned file is attached once; outside of the folder only one that the user picked', () => {
  const text = '@plan: @src/a.ts, @my notes.md, @src/a.ts, @../secret.env and @/etc/hosts.txt'
  const found = attachmentsOf(text, ['my notes.md', '/etc/hosts.txt'])
  expect(found.map(({ dataUrl }) => dataUrl)).toEqual(['file:///code/src/a.ts', 'file:///code/my%20notes.md', 'file:///etc/hosts.txt'])
})

test('only a file that is known to be gone is left out', async () => {
  vi.spyOn(opencodeClient, 'listLocalDirectory').mockImplementation(async (folder) => {
    if (folder === '/code/src') return [{ path: '/code/src/Kept.ts' }] as never
    // A folder that is not found takes its files with it. One that may not be listed proves
    // nothing, so its file stays.
    throw Object.assign(new Error('No listing'), { reason: folder === '/code/gone' ? 'not-found' : 'forbidden' })
  })
  const mentioned = attachmentsOf('@src/kept.ts @src/deleted.ts @gone/moved.ts @locked/unknown.ts')
  const { sendable, missing } = await dropMissingServerAttachments(mentioned)
  const names = (files: typeof missing) => files.map(({ filename }) => filename)
  expect([names(sendable), names(missing)]).toEqual([['kept.ts', 'unknown.ts'], ['deleted.ts', 'moved.ts']])
})
