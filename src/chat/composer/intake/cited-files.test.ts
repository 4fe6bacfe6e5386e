/*
 * Checks that attached files follow their citations through deleting, retyping, sending and coming
 * back. Each test calls `open` for freshly loaded modules, so no removed file is remembered from
 * the test before. The helpers then work on one composer: `begin` sets text and files directly,
 * while `edit` also runs `followCitations`, as typing would.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../../../shell/test-browser'

const identity = { runtimeKey: 'local', directory: '/work', sessionId: 'a' }
const place = { identity, contextTarget: { directory: '/work', sessionKey: 'a' } }
/**
 * The id is repeated in `dataUrl`, which tells files of one name apart even after a rename has
 * given them new ids.
 */
const file = (id: string, filename = 'image.png') => {
  return { id, filename, file: new File([], filename), dataUrl: `data:${id}`, mimeType: 'image/png', size: 1, source: 'local' as const }
}

/**
 * Imports inside the function, because static ones would keep the modules loaded before
 * `vi.resetModules()`.
 */
async function open() {
  const { changeComposerText, getComposerText } = await import('../content/composer-texts')
  const { giveBackContent, takeContent } = await import('../content/composer-content')
  const { ingestQueuedMessage } = await import('../content/ingest-queued')
  const { selectAttachedFiles, useComposerInputStore } = await import('../../../sessions/drafts/composer-input-store')
  const cited = (await (await import('./attach-pasted')).citedFiles.load())!
  const { setAttachedFiles, addAttachedFiles } = useComposerInputStore.getState()
  return {
    giveBackContent,
    takeContent,
    ingestQueuedMessage,
    text: () => getComposerText(identity).text,
    attached: () => selectAttachedFiles(useComposerInputStore.getState(), identity).map(({ filename, dataUrl }) => [filename, dataUrl]),
    begin(text: string, files: ReturnType<typeof file>[], inputMode: 'normal' | 'shell' = 'normal') {
      changeComposerText(identity, { text, inputMode })
      setAttachedFiles(identity, files)
    },
    attach: (added: ReturnType<typeof file>) => addAttachedFiles(identity, [added]),
    /** As the editor tells it. */
    edit(text: string) {
      // Read before the change: a file is removed only if the old text cited it and the new one
      // does not.
      const before = getComposerText(identity).text
      changeComposerText(identity, { text })
      cited.followCitations(identity, before)
    },
  }
}

beforeEach(() => {
  vi.resetModules()
  createTestBrowser().openWindow(new Map())
  // Messages to other windows go nowhere, yet listeners can still be added.
  vi.stubGlobal(
    'BroadcastChannel',
    class extends EventTarget {
      postMessage() {}
    },
  )
})

test('of several deleted files with one name only the last comes back with its name', async () => {
  const { begin, edit, attach, attached } = await open()
  begin('A [image.png] ', [file('first')])
  // The citation goes, so 'first' is removed and remembered.
  edit('A ')
  attach(file('second'))
  // Brings nothing back, as 'second' is attached under that name already.
  edit('A [image.png] ')
  edit('')
  // Both removals now match image.png; the later one wins, so 'second' returns and 'first' stays
  // away.
  edit('A [image.png] ')
  expect(attached()).toEqual([['image.png', 'data:second']])
})

test('a shell command leaves the files to the next message', async () => {
  const { begin, takeContent, attached } = await open()
  begin('ls', [file('kept')], 'shell')
  expect(takeContent(place).attachments).toEqual([])
  expect(attached()).toEqual([['image.png', 'data:kept']])
})

test('a message that comes back beside another one keeps files of its own', async () => {
  const { begin, edit, takeContent, giveBackContent, ingestQueuedMessage, text, attached } = await open()
  begin('Failed [image.png] ', [file('failed')])
  const failed = takeContent(place)
  // Takes the same name while the failed message is out of the field.
  begin('New [image.png] ', [file('new')])
  giveBackContent(place, failed)
  expect(text()).toContain('Failed [image-2.png]')
  // Drops the citation of image-2.png, and with it the failed file.
  edit('New [image.png] ')
  expect(attached()).toEqual([['image.png', 'data:new']])

  // Of these only the first stands in the text.
  const attachments = [file('pasted'), file('picked', 'image-2.png')]
  ingestQueuedMessage(place, { id: 'q', createdAt: 1, content: 'Old [image.png] ', text: 'Old [image.png] ', attachments } as never, [])
  // The pasted file goes with its citation. The picked one was never cited, so losing the old
  // words does not remove it.
  edit('New [image.png] ')
  // Compares contents only, since names may have changed on the way in.
  expect(attached().map(([, content]) => content)).toEqual(['data:new', 'data:picked'])
})
