/*
 * Checks the helpers around the prompt editor one by one, mostly through tables of input and
 * expected output. The helpers for typing, indentation and insertion are called with plain strings
 * and positions, so no editor is drawn. Only the image test reaches beyond them, to the attaching
 * of files, and that is mocked.
 */
import { expect, it, vi } from 'vitest'
import { attachFiles } from '../../sessions/attachments/add-attached-file'
import { DeferredEnter } from './deferred-enter'
import { fitInsertion, uniqueAttachmentNames } from './paste-text'
import { snippetPickerPosition } from './snippet-picker-position'
import { composerTypingAid, isIndentKept } from './typing-aid'
import { createPastedImages } from './pasted-images'

// Vitest lifts this above the imports, so the image helper gets the mock too, and its calls can be
// read afterwards.
vi.mock('../../sessions/attachments/add-attached-file', () => ({ attachFiles: vi.fn(async () => ['attached']) }))

// The marks « and » enclose the selection, or the caret where nothing is between them. Null means
// that the key gets no aid.
it.each([
  ['a «b» c', '`', 'a `«b»` c'],
  ['see «a\nb»', '`', 'see \n```\n«a\nb»\n```'],
  ['  9. nine«»', 'Enter', '  9. nine\n  10. «»'],
  ['- a\n- «»', 'Enter', '- a\n«»'],
  ['plain«»', 'Enter', null],
  ['a\n  - b\n  - -«» c', ' ', 'a\n  - b\n  - «» c'],
  ['9) nine\n10) 10)«»', ' ', '9) nine\n10) «»'],
  ['1. one\n2. 1.«»', ' ', '1. one\n1. «»'],
  // A date, a sum and a list that only begins.
  ['1. one\n2. 5.«»', ' ', null],
  ['- one\n- 3 -«»', ' ', null],
  ['one\n- -«»', ' ', null],
  ['a«»', '*', null],
  // Code may begin its lines like a list.
  ['```yaml\n- a«»', 'Enter', null],
  ['```py\nif a:\n    b\n    ``«»', '`', '```py\nif a:\n    b\n```«»'],
  ['- a\n  ```\n  b\n  ``«»', '`', null],
  ['a:\n    ``«»', '`', null],
  ['```js\n    **«»', '*', null],
  ['```yaml\n- a\n```\n- b«»', 'Enter', '```yaml\n- a\n```\n- b\n- «»'],
])('aids typing in %j with %s', (marked, key, expected) => {
  const text = marked.replace(/[«»]/g, '')
  // The first mark shifts the second by one, hence the minus one: in 'a «b» c' they stand at 2 and
  // 4, and the selection in 'a b c' is 2 to 3.
  const aid = composerTypingAid(text, key, marked.indexOf('«'), marked.indexOf('»') - 1)
  const after = aid && text.slice(0, aid.from) + aid.insert + text.slice(aid.to)
  // Puts the marks back, so that one string compares both text and selection. The selection counts
  // in the changed text, while `from` and `to` count in the old one.
  expect(
    aid &&
      after &&
      `${after.slice(0, aid.selectionStart)}«${after.slice(aid.selectionStart, aid.selectionEnd)}»${after.slice(aid.selectionEnd)}`,
  ).toBe(expected)
})

it.each([
  ['TypeError: x\n    at run (a.ts:3:4)', false],
  ['- crashes\n\nTypeError: x\n\tat run (a.ts:3:4)\n', false],
  ['steps:\n  - run: test\n    env: a', false],
  ['```py\nif a:\n    b', true],
  ['  ```py', true],
  ['  ```py\n  a\n  ```', false],
  ['1. one\n   more of it\n', true],
])('indents the line after %j like the one before: %j', (text, isKept) => {
  expect(isIndentKept(text)).toBe(isKept)
})

it('names files apart from each other and from those that are there', () => {
  const files = ['image.png', 'image.png', 'a[1].png', ''].map((name) => ({ name, type: 'image/webp' }))
  // 'IMAGE.png' takes the name in any case of letters, so counting starts at 2. A file without a
  // name gets one from its type.
  expect(uniqueAttachmentNames(files, ['IMAGE.png'])).toEqual(['image-2.png', 'image-3.png', 'a_1_.png', 'image.webp'])
})

it.each([
  ['see', 'here', ' [a] '],
  ['(', ').', '[a]'],
  ['', '', '[a] '],
  ['```\ncode\n``` ', '', '\n[a] '],
  ['see ```', '', ' [a] '],
])('keeps an insertion apart from words and from the end of a code block, but not from punctuation: %j, %j', (before, after, fitting) => {
  expect(fitInsertion('[a]', before, after)).toBe(fitting)
})

it('attaches only the pasted images that the saved comment still cites', async () => {
  const images = createPastedImages()
  const identity = { runtimeKey: 'r', directory: '/p', sessionId: 'a' }
  // One byte and two bytes: the size tells below which of the two was attached.
  const files = ['1', '22'].map((bytes) => new File([bytes], 'image.png', { type: 'image/png' }))
  const edit = images.takePastedImages(identity, { files, getData: () => '' } as unknown as DataTransfer, 'see', { start: 3, end: 3 })
  expect(edit?.insertion).toBe(' [image.png] [image-2.png] ')
  await images.attachCitedImages(identity, 'see [image-2.png]')
  expect(vi.mocked(attachFiles).mock.calls).toMatchObject([[identity, [{ name: 'image-2.png', size: 2 }]]])
  // The image that is no longer cited must not stay pending either.
  expect(images.pendingFilenames.size).toBe(0)
})

it('gives an Enter that the editor made up the Shift and the code of the real one, once', () => {
  const deferred = new DeferredEnter()
  // The real press has Shift and an empty code, the made-up one the reverse, so each result shows
  // where its values came from.
  const press = (isTrusted: boolean) => ({ key: 'Enter', code: isTrusted ? '' : 'Enter', isTrusted, shiftKey: isTrusted }) as KeyboardEvent
  const [first, second] = [press(false), press(false)]
  deferred.remember(press(true))
  for (const event of [first, second]) deferred.restore(event, true)
  expect([first, second].map(({ code, shiftKey }) => [code, shiftKey])).toEqual([
    ['', true],
    ['Enter', false],
  ])
})

it('opens the snippet list on the side with room, inside the window', () => {
  const window = { width: 600, height: 800 }
  // There are 700 pixels above and 60 below, so it opens upwards: 800 - 700 + 6 is 106. On the
  // left, 600 - 300 - 8 is 292.
  expect(snippetPickerPosition({ top: 700, bottom: 740, left: 400, width: 300 }, window)).toMatchObject({
    bottom: 106,
    left: 292,
    maxHeight: 240,
  })
  // Now 20 pixels are above and 40 below. The height of 80 is more than what is left under 766.
  expect(snippetPickerPosition({ top: 20, bottom: 760, left: 0, width: 900 }, window)).toMatchObject({
    top: 766,
    left: 8,
    width: 450,
    maxHeight: 80,
  })
})
