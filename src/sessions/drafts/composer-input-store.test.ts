/*
 * Checks that attached files stay with their draft while they are added, replaced, moved and
 * removed. Both tests drive the one store of the module through its own actions, so its maps are
 * emptied before each. Within a test every step builds on the lists that the earlier ones left.
 */
import { beforeEach, expect, test } from 'vitest'
import type { AttachedFile } from '../attachments/attached-file'
import { attachEditorFile } from '../attachments/attach-from-editor'
import type { DraftIdentity } from './composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from './composer-input-store'

const store = () => useComposerInputStore.getState()
/**
 * A new object each time: the store finds the list by the identity's values, not by reference.
 */
const draft = (sessionId: string | null): DraftIdentity => ({ runtimeKey: 'r', directory: '/p', sessionId })
const file = (id: string, fields: Partial<AttachedFile> = {}) => ({ id, filename: id, ...fields }) as AttachedFile
const attached = (sessionId: string) =>
  selectAttachedFiles(store(), draft(sessionId))
    .map(({ id }) => id)
    .join()

beforeEach(() => useComposerInputStore.setState({ attachments: new Map(), handoffs: new Map() }))

test('every draft has its own attachments, and takes them along', () => {
  store().addAttachedFiles(draft('a'), [file('a1')])
  store().addAttachedFiles(draft('b'), [file('b1'), file('b2')])
  // `a1` is known by its id, so only `a2` is added.
  store().addAttachedFiles(draft('a'), [file('a1'), file('a2')])
  // No draft is named: the list that holds `b2` is searched for, and both files take its position.
  store().replaceAttachedFile('b2', [file('b3'), file('b4')])
  expect([attached('a'), attached('b')]).toEqual(['a1,a2', 'b1,b3,b4'])
  store().moveAttachedFiles(draft('a'), draft('b'))
  expect([attached('a'), attached('b')]).toEqual(['', 'b1,b3,b4,a1,a2'])
})

test('a document goes with all that was made of it; a file of the editor comes once', () => {
  store().setAttachedFiles(draft('a'), [file('text', { sourceDocumentId: 'd' }), file('image', { sourceDocumentId: 'd' }), file('other')])
  // `text` goes too, as it shares the `sourceDocumentId` of `image`.
  store().removeAttachedFile('image')
  expect(attached('a')).toBe('other')
  for (const id of ['a', 'a', 'b']) attachEditorFile(draft(id), 'C:\\a b.txt', 'a b.txt')
  const addresses = ['a', 'b'].map((id) => selectAttachedFiles(store(), draft(id)).map(({ dataUrl }) => dataUrl))
  // The `undefined` is that of `other`, which was made without a `dataUrl`.
  expect(addresses).toEqual([[undefined, 'file:///C:/a%20b.txt'], ['file:///C:/a%20b.txt']])
})
