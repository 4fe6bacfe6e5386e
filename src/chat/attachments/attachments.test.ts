/*
 * Exercises the logic behind the chips without rendering anything: which files `admitFiles` lets
 * through, how `groupContextDrafts` forms groups, and what `findEditorOffer` proposes next.
 */
import { expect, it, vi } from 'vitest'
import { translateNow } from '../../i18n/translate-now'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { toast } from '../../ui/toast'
import { findEditorOffer } from './active-editor-chip'
import { admitFiles } from './attach-files'
import { groupContextDrafts } from './context-draft-groups'

it('leaves out what is too large for one message, and still takes what comes behind', async () => {
  const error = vi.spyOn(toast, 'error').mockReturnValue(1)
  // Of 23 MB the first file leaves 8, so the second with 15 is refused, while the third with 1
  // still fits. Plain objects will do, as only `name` and `size` are read.
  const files = Object.entries({ first: 15, second: 15, third: 1 }).map(([name, size]) => ({ name, size: size * 1024 * 1024 }) as File)
  expect(admitFiles({ runtimeKey: 'r', directory: '/p', sessionId: 'a' }, files).map(({ name }) => name)).toEqual(['first', 'third'])
  // The notice comes from a module loaded on demand, so it appears after `admitFiles` has
  // returned.
  await vi.waitFor(() => expect(error.mock.calls.map(([text]) => text)).toEqual(['Could not attach second']))
})

it('gives each terminal piece a chip, and each kind of comment one', () => {
  const draft = (source: InlineCommentDraft['source'], provider?: 'github' | 'gitlab'): InlineCommentDraft => {
    return { id: `${Math.random()}`, source, provider, fileLabel: 'a', startLine: 1, endLine: 2, code: 'x', language: '', text: '' }
  }
  const drafts = [draft('diff'), draft('terminal'), draft('file-quote'), draft('terminal'), draft('pr-comment', 'gitlab')]
  const groups = groupContextDrafts(drafts, translateNow)
  // The two terminal drafts stay apart and lead the row, though a diff comment was first in the
  // input; the diff comment and the file quote share one chip.
  expect(groups.map(({ icon, drafts: { length } }) => `${icon} ${length}`)).toEqual([
    'terminal 1',
    'terminal 1',
    'chat-1 2',
    'git-pull-request 1',
  ])
  expect(groups.at(-1)?.label).toBe('Merge request comments')
  // One GitHub comment beside the GitLab one is enough to change the label of the shared group.
  expect(groupContextDrafts([...drafts, draft('pr-comment', 'github')], translateNow).at(-1)?.label).toBe('Pull request comments')
})

it("offers the editor's selection, then its file, then nothing", () => {
  const file = {
    filePath: '/p/a.ts',
    fileName: 'a.ts',
    relativePath: 'a.ts',
    fileSize: 1,
    selection: { startLine: 7, endLine: 9, text: 'x' },
  }
  // The filename has to equal the name built from path and lines, or the selection would be
  // offered again.
  const pinned = { source: 'vscode', vscodePath: '/p/a.ts', vscodeSource: 'selection', filename: 'a.ts:7-9' } as AttachedFile
  expect(findEditorOffer(file, [])?.selection?.name).toBe('a.ts:7-9')
  expect(findEditorOffer(file, [pinned])).toEqual({ file })
  expect(findEditorOffer(file, [pinned, { ...pinned, vscodeSource: 'file' }])).toBeNull()
})
