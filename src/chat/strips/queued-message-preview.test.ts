/*
 * Runs queuedMessagePreview over a table of messages and expected lines: 100 characters pass
 * unchanged, 101 are cut and gain dots, a leading line break is trimmed away, and instruction
 * entries are passed over for the text after them.
 */
import { expect, test } from 'vitest'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { queuedMessagePreview } from './queued-message-preview'

test.each<[Parameters<typeof queuedMessagePreview>[0], string]>([
  [{ content: 'a'.repeat(100) }, 'a'.repeat(100)],
  [{ content: 'a'.repeat(101) }, `${'a'.repeat(100)}...`],
  [{ content: '\none\ntwo' }, 'one...'],
  [
    {
      content: ' ',
      context: [
        { kind: 'instruction', text: 'Use a skill' },
        { kind: 'synthetic', text: 'A note' },
      ],
    },
    'A note',
  ],
  [{ content: '', attachments: [{ filename: 'a.png' } as AttachedFile] }, 'a.png'],
])('preview %#', (message, preview) => {
  expect(queuedMessagePreview(message)).toBe(preview)
})
