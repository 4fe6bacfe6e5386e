import { beforeEach, expect, test } from 'vitest'
import { pause } from '../../lib/pause'
import { dropFileDraft, getFileDraft } from './file-drafts'
import { createOpenFile, type OpenFile } from './open-file'
import { createTestDisk } from './test-disk'

const path = '/p/a.txt'
let disk: ReturnType<typeof createTestDisk>
let file: OpenFile
let close = () => {}

/**
 * The last value comes from the drafts and not from the store, so a draft that lingers although
 * its text is on the disk shows as 'unsaved'.
 */
const stateOf = () => {
  const { status, text, obstacle } = file.store.getState()
  return [status, text, obstacle?.status ?? null, getFileDraft(path) ? 'unsaved' : 'saved']
}

/**
 * `file.open()` starts a reading of its own. The `load` after it is the newer one, so the first is
 * dropped as outdated and awaiting the second is enough.
 */
async function open(): Promise<void> {
  close()
  file = createOpenFile('/p', path)
  close = file.open()
  await file.load()
}

beforeEach(async () => {
  dropFileDraft(path)
  // The editor has this as 'one\n'. Texts in `stateOf` therefore end in '\n', while `disk.read`
  // shows the line ends really written.
  disk = createTestDisk({ [path]: 'one\r\n' })
  disk.connect()
  await open()
  // Vitest runs a function returned from here after the test.
  return () => close()
})

test('an untouched file follows the disk, also when it goes and comes back, and the server refuses that once', async () => {
  disk.put(path, 'two\n')
  await file.check()
  expect(stateOf()).toEqual(['text', 'two\n', null, 'saved'])
  disk.remove(path)
  // The first check is refused and sets `failure.isMissing`. The next two ask with `optional`, so
  // `refusals` stays at 1.
  for (let count = 0; count < 3; count += 1) await file.check()
  expect(stateOf()[0]).toBe('failed')
  expect(disk.refusals).toBe(1)
  disk.put(path, 'three\n')
  await file.check()
  expect(stateOf()).toEqual(['text', 'three\n', null, 'saved'])
})

test('unsaved text meets a change by somebody else: the user decides, and that stays so until they did', async () => {
  file.type('mine\n')
  disk.put(path, 'theirs\n')
  await Promise.all([file.check(), file.check()])
  // Only its time has changed since.
  disk.put(path, 'theirs\n')
  await file.check()
  await file.saveUnasked()
  expect(await file.save()).toBe(false)
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'mine\n', 'changed', 'unsaved'], 'theirs\n'])

  await open()
  expect(stateOf()).toEqual(['text', 'mine\n', 'changed', 'unsaved'])
  const restore = file.discard()
  await file.load()
  expect(stateOf()).toEqual(['text', 'theirs\n', null, 'saved'])
  // The draft's return reaches the open file through its subscription, which sets text and
  // obstacle at once, before the reading it starts has ended.
  restore()
  expect(stateOf()).toEqual(['text', 'mine\n', 'changed', 'unsaved'])
  // The disk's text is known, so `save` makes it the draft's base instead of forcing the write.
  // The draft's form stays, hence '\r\n'.
  expect(await file.save({ overwrite: true })).toBe(true)
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'mine\n', null, 'saved'], 'mine\r\n'])
})

test('whoever takes a decision back has to decide again, and their older text is not saved over what others wrote', async () => {
  file.type('mine\n')
  disk.put(path, 'theirs\n')
  await file.check()
  const decision = file.decisionOn(file.findClashes()[0]!)!
  file.type('theirs\n')
  // Typing exactly what the disk has dropped the draft already. `settle` finds no base to move and
  // merges again, which clears the obstacle.
  file.settle(decision)
  expect(stateOf()).toEqual(['text', 'theirs\n', null, 'saved'])
  disk.put(path, 'theirs\nmore\n')
  await file.check()

  file.type('mine\nmore\n')
  // Swapped, the decision leads from 'theirs\n' back to 'one\n' and puts its older version on the
  // draft, so the disk counts as changed by others again.
  file.settle({ ...decision, before: decision.after, after: decision.before })
  expect([await file.save(), disk.read(path), stateOf()]).toEqual([false, 'theirs\nmore\n', ['text', 'mine\nmore\n', 'changed', 'unsaved']])
  file.type('one\nmore\n')
  await file.check()
  expect(stateOf()).toEqual(['text', 'theirs\nmore\n', null, 'saved'])
})

test('a decision that was saved is taken back like any other change', async () => {
  file.type('mine\n')
  disk.put(path, 'theirs\n')
  await file.check()
  const decision = file.decisionOn(file.findClashes()[0]!)!
  file.type('mine\ntheirs\n')
  file.settle(decision)
  expect([await file.save(), disk.read(path)]).toEqual([true, 'mine\ntheirs\n'])

  file.type('mine\n')
  // The save in between raised `countSaves`, so `settle` returns at once and 'mine\n' stays a
  // plain change to the saved text.
  file.settle({ ...decision, before: decision.after, after: decision.before })
  expect(stateOf()).toEqual(['text', 'mine\n', null, 'unsaved'])
  expect([await file.save(), disk.read(path)]).toEqual([true, 'mine\n'])
})

test('a file that was only touched is no change, and text that is as it was is not unsaved', async () => {
  file.type('one\nmore\n')
  disk.put(path, 'one\r\n')
  await file.check()
  expect(stateOf()).toEqual(['text', 'one\nmore\n', null, 'unsaved'])
  expect(await file.save()).toBe(true)
  file.type('one\n')
  file.type('one\nmore\n')
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\nmore\n', null, 'saved'], 'one\r\nmore\r\n'])
})

test('what is taken back during a save is a change to what that save wrote', async () => {
  file.type('mine\n')
  // Until the save ends, `disk` in the open file still has 'one\n'. If `type` compared with it
  // now, it would drop the draft and 'mine' would stay on the disk.
  disk.whileWriting = () => file.type('one\n')
  await file.save()
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\n', null, 'unsaved'], 'mine\r\n'])
  disk.whileWriting = () => {}
  await file.save()
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\n', null, 'saved'], 'one\r\n'])
})

test('what is typed during a save is saved after it when the user turns away meanwhile', async () => {
  file.type('mine\n')
  disk.whileWriting = () => {
    // Cleared first, or the save that follows would type again.
    disk.whileWriting = () => {}
    file.type('mine, too\n')
    void file.saveUnasked()
  }
  await file.save()
  // `save` starts the second save without waiting for it, so the result has to be polled.
  await expect.poll(stateOf).toEqual(['text', 'mine, too\n', null, 'saved'])
  expect(disk.read(path)).toBe('mine, too\r\n')
})

test('a save whose answer was lost is tried once more by itself', async () => {
  file.type('mine\n')
  disk.whileWriting = () => {
    throw new TypeError('Failed to fetch')
  }
  expect([await file.save(), stateOf()[2]]).toEqual([false, 'failed'])
  disk.whileWriting = () => {}
  await file.check()
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'mine\n', null, 'saved'], 'mine\r\n'])
})

test('the text of a deleted file stays, and can be saved again', async () => {
  file.type('mine\n')
  disk.remove(path)
  await file.check()
  expect(stateOf()).toEqual(['text', 'mine\n', 'missing', 'unsaved'])
  await open()
  expect(stateOf()).toEqual(['text', 'mine\n', 'missing', 'unsaved'])
  // After the failed reading no disk text is known, so here `overwrite` is passed on to
  // `saveFileDraft`.
  expect(await file.save({ overwrite: true })).toBe(true)
  expect(disk.read(path)).toBe('mine\r\n')
})

test('unsaved text stays when a folder takes the place of its file, which nobody tries to read again and again', async () => {
  file.type('mine\n')
  disk.putFolder(path)
  // The first check treats the folder as a missing file. Later ones return early because an
  // obstacle is set.
  for (let count = 0; count < 3; count += 1) await file.check()
  expect(stateOf()).toEqual(['text', 'mine\n', 'missing', 'unsaved'])
  expect(disk.refusals).toBe(0)
})

test('line ends that somebody else has changed stay changed', async () => {
  file.type('one\nmine\n')
  disk.put(path, 'one\n')
  await file.check()
  await file.save()
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\nmine\n', null, 'saved'], 'one\nmine\n'])
})

test('unsaved text of a file that could not be read is saved over no other version, whatever is typed', async () => {
  file.type('mine\n')
  disk.put(path, 'theirs\n')
  const { readFile } = disk.files
  disk.files.readFile = () => Promise.reject(new TypeError('Failed to fetch'))
  await open()
  // The unread text is null and not '', so emptying the editor does not pass for being as on the
  // disk, and the draft keeps its base and version.
  file.type('')
  file.type('new\n')
  disk.files.readFile = readFile
  expect([await file.save(), disk.read(path)]).toEqual([false, 'theirs\n'])
})

test('a text that another program is still writing shows when it is complete', async () => {
  const texts = new Set<string>()
  const stop = file.store.subscribe(({ text }) => texts.add(text))
  disk.put(path, '')
  const checked = file.check()
  await pause(20)
  disk.put(path, 'two\n')
  await checked
  stop()
  expect([...texts]).toEqual(['two\n'])
})

test('no typed word and no written line is lost, in whatever order people type, save and decide', async () => {
  let seed = 11
  // A fixed seed gives the same numbers in every run. The products stay far below 2^53, so they
  // are exact.
  const pick = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
  // Words are added and nothing is removed, so a word that is gone at the end was lost by saving
  // or merging.
  const add = (text: string, word: string) => {
    const lines = text.split('\n')
    const line = pick(lines.length)
    if (pick(2) === 0) lines.splice(line, 0, word)
    else lines[line] += word
    return lines.join('\n')
  }
  let countOfDecisions = 0
  for (let round = 0; round < 400; round++) {
    dropFileDraft(path)
    disk.put(path, 'a\n\nb\nc\nd\ne\n}\n')
    await open()
    const words: string[] = []
    // The brackets keep '<1>' from being found inside '<11>'.
    const write = (text: string) => add(text, (words[words.length] = `<${words.length}>`))
    const typeWord = () => {
      const { status, text } = file.store.getState()
      if (status === 'text') file.type(write(text))
    }
    const steps = [typeWord, () => void disk.put(path, write(disk.read(path)!)), () => file.check(), () => file.save(), () => open()]
    const story: number[] = []
    for (let count = 0; count < 12; count++) {
      story.push(pick(steps.length))
      // Nobody waits for one thing to end before they do the next.
      const step = steps[story.at(-1)!]!()
      if (pick(3) > 0 || file.store.getState().status === 'loading') await step
      disk.whileWriting = pick(3) === 0 ? typeWord : () => {}
    }
    disk.whileWriting = () => {}
    while (!(await file.save())) {
      countOfDecisions += 1
      // `findClashes` may merge again and change the text, so the text is read after it, for
      // `clash.to` to fit.
      const clash = file.findClashes()[0]!
      const { text } = file.store.getState()
      file.type(`${text.slice(0, clash.to)}\n${clash.theirs}${text.slice(clash.to)}`)
      file.settle(file.decisionOn(clash)!)
    }
    await file.check()
    const saved = disk.read(path)!
    expect(
      words.filter((word) => !saved.includes(word)),
      `${round}: ${story.join(' ')}\n${saved}`,
    ).toEqual([])
    expect(stateOf()).toEqual(['text', saved, null, 'saved'])
  }
  // Without enough clashes the rounds would prove little about deciding.
  expect(countOfDecisions).toBeGreaterThan(50)
})

test('what was read before a save does not come back after it', async () => {
  let reading: Promise<void> | undefined
  file.type('')
  disk.whileWriting = () => (reading = file.load())
  await file.save()
  disk.whileWriting = () => {}
  // What has become shorter is looked at twice.
  disk.whileAnswering = async () => {
    disk.whileAnswering = async () => {}
    file.type('one\n')
    await file.save()
  }
  // A successful save replaces `disk`, by which `load` notices that its '' may be outdated and
  // reads again.
  await reading
  expect([stateOf(), disk.read(path)]).toEqual([['text', 'one\n', null, 'saved'], 'one\r\n'])
})

test('what is taken back after a cut-off save does not return with what that has written', async () => {
  file.type('two\n')
  disk.whileWriting = () => {
    throw new Error('The server does not answer.')
  }
  expect(await file.save()).toBe(false)
  disk.whileWriting = () => {}
  // `type` drops a draft only while its `sent` is undefined, so 'one\n' stays unsaved here
  // although it equals the last known disk text.
  file.type('one\n')
  await file.check()
  expect([await file.save(), stateOf(), disk.read(path)]).toEqual([true, ['text', 'one\n', null, 'saved'], 'one\r\n'])
})
