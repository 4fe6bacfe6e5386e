import { strToU8, zipSync } from 'fflate'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { attachFiles } from './add-attached-file'
import { prepareAttachmentFile } from './attachment-records'
import { findUnsupportedModalities } from '../../lib/prompt/attachment-types'
import { selectAttachedFiles, useComposerInputStore } from '../drafts/composer-input-store'

vi.mock('heic-to/csp', () => ({ heicTo: async () => new Blob(['jpeg']) }))
// Node.js has no FileReader.
vi.mock('./data-url', () => ({ readFileAsDataUrl: async (_: File, type: string) => `data:${type};base64,` }))

const file = (name: string, type: string, content: string | number[] = 'text') => {
  return new File([typeof content === 'string' ? content : Uint8Array.from(content)], name, { type })
}
const convertedText = async (name: string, value: unknown) =>
  (await prepareAttachmentFile(file(name, '', JSON.stringify(value))))?.file.text()

describe('preparing a file', () => {
  it.each([
    [file('a.PNG', 'application/octet-stream'), 'a.PNG image/png'],
    [file('a.svg', 'image/svg+xml'), 'a.svg text/plain'],
    [file('a.ts', 'video/mp2t'), 'a.ts text/plain'],
    [file('empty', '', ''), 'empty text/plain'],
    [file('three', '', [1, 2, 3, 65, 65, 65, 65, 65, 9, 10]), 'three text/plain'],
    [file('four', '', [1, 2, 3, 4, 65, 65, 65, 65, 65, 65]), undefined],
    [file('a.bmp', 'image/bmp', [66, 77, 0, 65, 65, 65]), undefined],
    [file('photo.HEIC', ''), 'photo.jpg image/jpeg'],
    [file('broken.har', '', '{'), undefined],
    [file('broken.ipynb', '', '{'), 'broken.ipynb text/plain'],
  ])('case %#', async (given, expected) => {
    const prepared = await prepareAttachmentFile(given)
    expect(prepared && `${prepared.file.name} ${prepared.mimeType}`).toBe(expected)
  })

  it.each([
    ['an old code page', [0xe9, 0x74, 0xe9]],
    ['UTF-16', [0xff, 0xfe, 0xe9, 0, 0x74, 0, 0xe9, 0]],
  ])('makes a text in %s readable for models', async (_, bytes) => {
    for (const type of ['text/csv', '']) expect(await (await prepareAttachmentFile(file('a.csv', type, bytes)))?.file.text()).toBe('été')
  })

  it('takes every secret and body out of a capture', async () => {
    const text = await convertedText('a.har', {
      request: {
        url: 'https://a.test/?access_token=SECRET&page=2',
        headers: [
          { name: 'Authorization', value: 'SECRET' },
          { name: 'Referer', value: 'https://a.test/?token=SECRET' },
          { name: 'Accept', value: 'kept' },
        ],
        cookies: [{ name: 'id', value: 'SECRET' }],
      },
      response: { content: { text: 'SECRET' }, redirectURL: 'https://a.test/?id_token=SECRET', password: { nested: 'SECRET' } },
    })
    expect(text).not.toContain('SECRET')
    for (const kept of ['Authorization', 'kept', 'page=2', '[OMITTED BY MORVALEN]']) expect(text).toContain(kept)
  })

  it('writes a notebook as markdown', async () => {
    const outputs = [{ text: ['1\n'] }, { data: { 'text/plain': '<Figure>', 'image/png': 'AAAA' } }, { evalue: 'bad' }]
    const cells = [{ cell_type: 'markdown', source: ['a', 'b\n'] }, { cell_type: 'raw' }, { cell_type: 'code', source: 'x', outputs }]
    expect((await convertedText('n.ipynb', { cells, metadata: { kernelspec: { language: 'python' } } }))?.split('\n\n')).toEqual([
      '# Notebook: n.ipynb',
      '## Markdown cell 1',
      'ab',
      '## Code cell 3',
      '```python\nx\n```',
      '### Output',
      '1',
      '<Figure>',
      '[Non-text output omitted: image/png]',
      'Error: bad\n',
    ])
  })
})

it('tells what a model cannot read', () => {
  const attachments = ['IMAGE/png; x', 'application/pdf', 'application/json', 'text/plain'].map((mimeType) => ({ mimeType }))
  expect(findUnsupportedModalities(attachments, ['Text']).map(({ modality }) => modality)).toEqual(['image', 'pdf'])
})

describe('adding a file', () => {
  const identity = { runtimeKey: 'r', directory: '/p', sessionId: 'a' }
  const attached = () => selectAttachedFiles(useComposerInputStore.getState(), identity)
  beforeEach(() => useComposerInputStore.getState().setAttachedFiles(identity, []))

  it('keeps the images of two documents apart that are converted at the same time', async () => {
    const bytes = zipSync({ 'content.xml': strToU8('<draw:image xlink:href="p.gif"/>'), 'p.gif': strToU8('GIF89a') })
    expect(await Promise.all([0, 1].map(() => attachFiles(identity, [new File([bytes], 'a.odt')])))).toEqual([['attached'], ['attached']])
    // Whichever is converted first keeps the usual name.
    expect(
      attached()
        .map(({ filename }) => filename)
        .toSorted(),
    ).toEqual(['a-image-1.gif', 'a-image-2.gif', 'a.odt', 'a.odt'])
    useComposerInputStore.getState().removeAttachedFile(attached()[1]!.id)
    const [document, image] = attached()
    expect(await document?.file.text()).toContain(`[${image?.filename}]`)
  })

  it('adds nothing to a message that was sent meanwhile, nor of a damaged document', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const late = attachFiles(identity, [file('a.txt', 'text/plain')])
    useComposerInputStore.getState().setAttachedFiles(identity, [])
    expect([await late, await attachFiles(identity, [file('a.docx', '')]), attached()]).toEqual([['gone'], ['refused'], []])
  })
})
