/*
 * Runs both copy functions against stubbed browser globals and checks which way was taken and what
 * is reported. The stubs offer just what the code touches, so a new browser call there needs a
 * counterpart here.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { copyRichTextToClipboard, copyTextToClipboard } from './clipboard'

afterEach(() => vi.unstubAllGlobals())

/**
 * Nothing has the focus in this document, so handing it back after the copy is skipped.
 */
function stubDocument(command: () => boolean): void {
  const area = { style: {}, select() {}, setSelectionRange() {}, remove() {} }
  vi.stubGlobal('document', { body: { append() {} }, createElement: () => area, execCommand: command })
}

const refusing = { writeText: () => Promise.reject(new Error('Not allowed')) }

// The clipboard's own refusal is reported only once the copy command has failed too. Without a
// clipboard there is no such message, and the general one takes its place.
test.each([
  ['a clipboard that refuses', refusing, () => true, { ok: true, method: 'execCommand' }],
  ['nothing that works', refusing, () => false, { ok: false, error: 'Not allowed' }],
  ['no clipboard at all', undefined, () => false, { ok: false, error: 'Clipboard access denied in current context' }],
  [
    'a copy command that throws',
    undefined,
    () => {
      throw new Error('forbidden')
    },
    { ok: false, error: 'Clipboard access denied in current context' },
  ],
])('with %s copying says how it went', async (_, clipboard, command, expected) => {
  vi.stubGlobal('navigator', { clipboard })
  stubDocument(command)
  expect(await copyTextToClipboard('text')).toEqual(expected)
})

test('formatted text goes with its markdown, unless a plain form was given for it', async () => {
  const written: string[][] = []
  // Keeps the types of the first item for each write, in the order in which the forms were added.
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: { types: string[] }[]) => written.push(item?.types ?? []) } })
  vi.stubGlobal(
    'ClipboardItem',
    class {
      /**
       * Without this the markdown form would be left out of the first copy as well.
       */
      static supports = () => true
      types: string[]
      constructor(forms: Record<string, Blob>) {
        this.types = Object.keys(forms)
      }
    },
  )
  await copyRichTextToClipboard('**a**', '<b>a</b>')
  await copyRichTextToClipboard('**a**', '<b>a</b>', { plainText: 'a' })
  expect(written).toEqual([
    ['text/plain', 'text/html', 'text/markdown'],
    ['text/plain', 'text/html'],
  ])
})
