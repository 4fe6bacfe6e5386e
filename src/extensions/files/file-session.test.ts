import { expect, onTestFinished, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { createOpenFile, type OpenFile } from '../../kit/files/open-file'
import { createTestDisk } from '../../kit/files/test-disk'
import type { HostMessage } from '../frames/frame-messages'
import { asEditable, createFileSession, type EditableFile } from './file-session'

function openFile(text: string) {
  const store = createStore(() => ({ status: 'text', text }))
  const saved: string[] = []
  const file = {
    store,
    prepareChange: () => (typed: string) => store.setState({ text: typed }),
    save: async () => saved.push(store.getState().text) > 0,
    saveUnasked: async () => false,
  } as unknown as OpenFile
  return { file: asEditable(file), store, saved }
}

/** A page with a text of its own. */
function openPage(session: ReturnType<typeof createFileSession>) {
  const page = { text: '', saved: '', isSilent: false }
  const post = (message: HostMessage) => {
    if (message.type === 'file-open' && message.payload.encoding === 'text') page.text = message.payload.content
    if (message.type === 'file-saved') page.saved = String(message.payload.version)
    if (message.type !== 'file-snapshot' || page.isSilent) return
    session.hear({ type: 'file-snapshot-result', id: message.id, payload: { snapshot: { content: page.text, version: 'v' } } })
  }
  session.connect(post, true)
  return page
}

test('what is typed in the page is unsaved text of the file, also for the next page, and is saved as it is', async () => {
  const { file, store, saved } = openFile('one')
  const session = createFileSession({ file, path: '/a.md', readOnly: false, onGiveUp: vi.fn(), onFailure: vi.fn() })
  const page = openPage(session)
  expect(page.text).toBe('one')
  page.text = 'one two'
  session.hear({ type: 'file-change', payload: { dirty: true } })
  await vi.waitFor(() => expect(store.getState().text).toBe('one two'))

  // The page was made anew, after an update for instance.
  session.disconnect()
  const next = openPage(session)
  expect(next.text).toBe('one two')
  next.text = 'three'
  session.hear({ type: 'file-save' })
  await vi.waitFor(() => expect(next.saved).toBe('v'))
  expect(saved).toEqual(['three'])

  // The agent has changed the file.
  store.setState({ text: 'four' })
  expect(next.text).toBe('four')
})

test('what the page tells once, and the agent changes the file, is kept, and saved when the user turns away', async () => {
  const path = '/p/b.txt'
  const disk = createTestDisk({ [path]: 'one\ntwo\nthree\n' })
  disk.connect()
  const opened = createOpenFile('/p', path)
  onTestFinished(opened.open())
  await opened.load()
  const session = createFileSession({ file: asEditable(opened), path, readOnly: false, onGiveUp: vi.fn(), onFailure: vi.fn() })
  const page = openPage(session)
  page.text = 'A\ntwo\nthree\n'
  session.hear({ type: 'file-change', payload: { dirty: true } })
  await vi.waitFor(() => expect(opened.store.getState().text).toBe(page.text))
  page.text = 'ABCDEFGH\ntwo\nthree\n'
  disk.put(path, 'one\ntwo\nwritten\n')
  await opened.check()
  await vi.waitFor(() => expect(page.text).toBe('ABCDEFGH\ntwo\nwritten\n'), { timeout: 1_500 })

  page.text = 'whole word\ntwo\nwritten\n'
  await session.saveUnasked()
  expect([disk.read(path), page.saved]).toEqual([page.text, 'v'])
})

test('the first change is unsaved text at once, and later ones soon', async () => {
  vi.useFakeTimers()
  const { file, store } = openFile('')
  const session = createFileSession({ file, path: '/a.md', readOnly: false, onGiveUp: vi.fn(), onFailure: vi.fn() })
  const page = openPage(session)
  const change = async (text: string, wait: number) => {
    page.text = text
    session.hear({ type: 'file-change', payload: { dirty: true } })
    await vi.advanceTimersByTimeAsync(wait)
    return store.getState().text
  }
  expect(await change('a', 1)).toBe('a')
  expect(await change('ab', 1)).toBe('a')
  expect(await change('abc', 500)).toBe('abc')
  vi.useRealTimers()
})

test('what the agent writes while somebody types in the page stays, and so does what was typed', async () => {
  const path = '/p/a.txt'
  const disk = createTestDisk({ [path]: 'one\ntwo\nthree\nfour\n' })
  disk.connect()
  const opened = createOpenFile('/p', path)
  onTestFinished(opened.open())
  await opened.load()
  const session = createFileSession({ file: asEditable(opened), path, readOnly: false, onGiveUp: vi.fn(), onFailure: vi.fn() })
  const page = openPage(session)
  for (const [typed, written] of [
    ['one, typed', 'four, written'],
    ['one, typed again', 'four, written again'],
  ]) {
    page.text = page.text.replace(/^one.*/, typed!)
    session.hear({ type: 'file-change', payload: { dirty: true } })
    disk.put(path, disk.read(path)!.replace(/four.*/, written!))
    await opened.check()
    await vi.waitFor(() => expect(page.text).toBe(`${typed}\ntwo\nthree\n${written}\n`), { timeout: 3_000 })
  }
  session.hear({ type: 'file-save' })
  await vi.waitFor(() => expect(disk.read(path)).toBe('one, typed again\ntwo\nthree\nfour, written again\n'))
  // What both have changed is for the user to decide.
  page.text = page.text.replace('two', 'two, typed')
  session.hear({ type: 'file-change', payload: { dirty: true } })
  disk.put(path, disk.read(path)!.replace('two', 'two, written'))
  await opened.check()
  await vi.waitFor(() =>
    expect(opened.store.getState()).toMatchObject({ obstacle: { status: 'changed' }, clashes: [{ theirs: 'two, written\n' }] }),
  )
  session.disconnect()
})

test('a page that tells of its first change alone loses none of the later ones', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { file, store, saved } = openFile('')
  const session = createFileSession({ file, path: '/a.md', readOnly: false, onGiveUp: vi.fn(), onFailure: vi.fn() })
  const page = openPage(session)
  page.text = 'a'
  session.hear({ type: 'file-change', payload: { dirty: true } })
  await vi.advanceTimersByTimeAsync(1)
  page.text = 'ab'
  await vi.advanceTimersByTimeAsync(3_000)
  expect(store.getState().text).toBe('ab')
  page.text = 'abc'
  await session.save()
  expect([saved, page.saved]).toEqual([['abc'], 'v'])
  session.disconnect()
})

test('what was typed last is there when the user leaves the page, and is saved when that does not come back', async () => {
  const { file, store, saved } = openFile('')
  const session = createFileSession({ file, path: '/a.md', readOnly: false, onGiveUp: vi.fn(), onFailure: vi.fn() })
  const page = openPage(session)
  page.text = 'a'
  session.hear({ type: 'file-change', payload: { dirty: true } })
  await vi.waitFor(() => expect(store.getState().text).toBe('a'))
  page.text = 'ab'
  session.leave()
  await vi.waitFor(() => expect(store.getState().text).toBe('ab'), { timeout: 500 })
  session.disconnect()
  await session.save()
  expect(saved).toEqual(['ab'])
})

test('a page that does not hand over its text saves nothing, and that is said', async () => {
  vi.useFakeTimers()
  const { file, saved } = openFile('one')
  const onFailure = vi.fn()
  const session = createFileSession({ file, path: '/a.md', readOnly: false, onGiveUp: vi.fn(), onFailure })
  openPage(session).isSilent = true
  session.hear({ type: 'file-save' })
  await vi.runAllTimersAsync()
  expect(onFailure).toHaveBeenCalledWith(null)
  expect(saved).toEqual([])
  vi.useRealTimers()
})

test('bytes stay bytes: a page that answers with text for them changes nothing', async () => {
  const changed: Uint8Array[] = []
  const bytes = new Uint8Array([1])
  const file: EditableFile<Uint8Array<ArrayBuffer>> = {
    read: () => bytes,
    subscribe: () => () => {},
    prepareChange: () => (next) => changed.push(next),
    save: async () => true,
    saveUnasked: async () => false,
  }
  const onFailure = vi.fn()
  const session = createFileSession({ file, path: '/a.png', readOnly: false, onGiveUp: vi.fn(), onFailure })
  let answer: { bytes: Uint8Array<ArrayBuffer>; version: string } | { content: string; version: string } = { content: 'x', version: '1' }
  session.connect((message) => {
    if (message.type === 'file-snapshot') session.hear({ type: 'file-snapshot-result', id: message.id, payload: { snapshot: answer } })
  }, true)
  session.hear({ type: 'file-save' })
  await vi.waitFor(() => expect(onFailure).toHaveBeenCalled())
  expect(changed).toEqual([])
  answer = { bytes: new Uint8Array([2]), version: '2' }
  session.hear({ type: 'file-save' })
  await vi.waitFor(() => expect(changed).toEqual([new Uint8Array([2])]))
})
