import { beforeEach, expect, test } from 'vitest'
import type { AttachedFile } from '../attachments/attached-file'
import type { DraftIdentity } from './composer-drafts'
import { getAttachmentGeneration, useComposerInputStore } from './composer-input-store'

const store = () => useComposerInputStore.getState()
const draft = (sessionId: string | null): DraftIdentity => ({ runtimeKey: 'r', directory: '/p', sessionId })
const file = (id: string, fields: Partial<AttachedFile> = {}) => ({ id, filename: id, ...fields }) as AttachedFile
const attached = () =>
  store()
    .attachedFiles.map(({ id }) => id)
    .join()

beforeEach(() => useComposerInputStore.setState({ attachedFiles: [], attachmentDraftKey: null, attachmentDrafts: new Map() }))

test('every draft has its own attachments', () => {
  store().setAttachedFiles([file('early')])
  store().selectAttachmentDraft(draft('a'))
  expect(attached()).toBe('early')
  store().selectAttachmentDraft(draft('b'))
  expect(attached()).toBe('')
  store().restoreAttachedFiles([file('b1'), file('b2')], draft('b'))
  store().restoreAttachedFiles([file('early'), file('late')], draft('a'))
  store().selectAttachmentDraft(draft('a'))
  expect(attached()).toBe('early,late')
  expect([...store().attachmentDrafts.values()].map((files) => files.length)).toEqual([2])

  store().moveAttachedFiles(draft('a'), draft('b'))
  expect(attached()).toBe('')
  store().selectAttachmentDraft(draft('b'))
  expect(attached()).toBe('b1,b2,early,late')
  store().setAttachedFiles([file('x')], null)
  expect(attached()).toBe('b1,b2,early,late')
})

test('what was attached before any draft is dropped for one that has attachments', () => {
  store().restoreAttachedFiles([file('own')], draft('a'))
  store().setAttachedFiles([file('early')])
  store().selectAttachmentDraft(draft('a'))
  expect(attached()).toBe('own')
})

test('whatever is still being read loses its place when the list is another one', () => {
  store().selectAttachmentDraft(draft('a'))
  const before = getAttachmentGeneration()
  store().restoreAttachedFiles([], draft('a'))
  store().removeAttachedFile('unknown')
  expect(getAttachmentGeneration()).toBe(before)
  store().clearAttachedFiles()
  store().selectAttachmentDraft(null)
  expect(getAttachmentGeneration()).toBe(before + 2)
})

test('a document goes with all that was made of it; a file of the editor comes once', () => {
  store().setAttachedFiles([file('text', { sourceDocumentId: 'd' }), file('image', { sourceDocumentId: 'd' }), file('other')])
  store().removeAttachedFile('image')
  expect(attached()).toBe('other')
  store().addVSCodeFileAttachment('C:\\a b.txt', 'a b.txt')
  store().addVSCodeFileAttachment('C:\\a b.txt', 'a b.txt')
  expect(store().attachedFiles.map(({ dataUrl }) => dataUrl)).toEqual([undefined, 'file:///C:/a%20b.txt'])
})

test('a hand-off reaches only the composer that it is meant for', () => {
  const { consumePendingInputText, consumePendingComposerRestore, consumePendingSyntheticParts } = store()
  store().setPendingInputText('hello', 'append', 'side')
  expect(consumePendingInputText()).toBeNull()
  expect(consumePendingInputText('side')).toEqual({ text: 'hello', mode: 'append' })
  expect(consumePendingInputText('side')).toBeNull()

  const restore = { target: draft('a'), text: 'again', files: [] }
  useComposerInputStore.setState({ pendingComposerRestore: restore })
  expect([null, draft('b'), draft('a')].map(consumePendingComposerRestore)).toEqual([null, null, restore])

  const parts = [{ text: 'hidden', synthetic: true as const }]
  store().setPendingSyntheticParts(parts, 'side')
  expect([null, 'side', 'side'].map(consumePendingSyntheticParts)).toEqual([null, parts, null])
})
