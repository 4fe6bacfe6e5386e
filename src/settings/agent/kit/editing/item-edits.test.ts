/*
 * Plays the page of one item against a server held in memory and checks what the edits store
 * keeps, sends and shows. `tell` stands for the page reporting what is stored, `answer` decides
 * how a save ends, and `saves` records what was sent. The tests then run typing, saving, leaving
 * and deleting through the real module, whose state lasts from one test to the next.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { toast } from '../../../../ui/toast'
import {
  deleteItem,
  dropEdits,
  editField,
  type EditedItem,
  hasUnsavedFields,
  itemEditsKey,
  leaveItem,
  noEdits,
  noticeOf,
  replaceStored,
  saveItem,
  setEditedItem,
  useItemEditsStore,
} from './item-edits'

// The page of one item, on a server that trims texts.
let key: string
let stored: Record<string, string>
let saves: Record<string, unknown>[]
let answer: () => Promise<unknown>
const tellFailure = vi.fn<EditedItem['tellFailure']>()

/**
 * Without an argument it reports the same values again, which also opens the page anew after
 * `leaveItem`.
 */
function tell(values = stored) {
  stored = values
  setEditedItem(key, {
    stored,
    savesItself: true,
    lasting: ['title', 'text'],
    tellFailure,
    save: async (changes) => {
      // Recorded before the answer, so a refused save counts as well.
      saves.push(changes)
      await answer()
    },
  })
}

/**
 * Falls back to the shared `noEdits` object, so `toBe(noEdits)` proves that the item's entry has
 * left the store.
 */
const edits = () => useItemEditsStore.getState()[key] ?? noEdits
const shown = (name: string) => edits().fields[name]?.value ?? stored[name]

let count = 0
beforeEach(() => {
  tellFailure.mockClear()
  // A new key for each test, because the module's maps still hold the items of earlier ones.
  key = itemEditsKey(['test', String((count += 1))])
  saves = []
  answer = () => Promise.resolve()
  tell({ title: 'Old', text: 'Old text' })
})

test('what is typed while a save runs goes out with one more save, and nothing takes it away', async () => {
  let finish = () => {}
  answer = () => new Promise<void>((resolve) => (finish = resolve))
  editField(key, 'title', 'New ')
  const saving = saveItem(key)
  editField(key, 'title', 'New one')
  void saveItem(key)
  void saveItem(key)
  // The window hears of its own change before the save ends.
  tell({ ...stored, title: 'New' })
  expect(shown('title')).toBe('New one')
  // Set before `finish()`, or the second save would get a pending promise too and `saving` would
  // never settle.
  answer = () => Promise.resolve()
  finish()
  expect(await saving).toBe(true)
  expect(saves).toEqual([{ title: 'New ' }, { title: 'New one' }])
  // The list is late: the old value must not come back meanwhile.
  tell({ ...stored })
  expect(shown('title')).toBe('New one')
  // This is neither the "New" seen before nor the "New one" sent, and nothing is unsaved, so the
  // edit gives way.
  tell({ ...stored, title: 'Changed elsewhere later' })
  expect(shown('title')).toBe('Changed elsewhere later')
})

test('a failed save keeps the text, and the next one sends it again', async () => {
  answer = () => Promise.reject(new Error('The disk is full.'))
  editField(key, 'title', 'New')
  expect(await saveItem(key)).toBe(false)
  expect(edits()).toMatchObject({ failure: { reason: 'The disk is full.' }, fields: { title: { value: 'New' } } })
  leaveItem(key)
  await vi.waitFor(() => expect(tellFailure.mock.calls).toEqual([[expect.anything(), ['New']]]))
  // Each time that the window is hidden.
  await saveItem(key)
  expect(tellFailure).toHaveBeenCalledTimes(1)
  tell()
  expect(shown('title')).toBe('New')
  leaveItem(key)
  await vi.waitFor(() => expect(tellFailure).toHaveBeenCalledTimes(2))
  // Spied on only now, since reopening the page above has already dismissed the first notice.
  const takeBack = vi.spyOn(toast, 'dismiss')
  answer = () => Promise.resolve()
  expect(await saveItem(key)).toBe(true)
  expect(takeBack.mock.calls).toEqual([[noticeOf(key)]])
  expect(edits()).toBe(noEdits)
})

test('a change from elsewhere arrives beside the edited field, and is never replaced unasked', async () => {
  editField(key, 'title', 'Mine')
  tell({ title: 'Old', text: 'Their text' })
  expect([shown('title'), shown('text')]).toEqual(['Mine', 'Their text'])
  tell({ title: 'Theirs', text: 'Their text' })
  expect(await saveItem(key)).toBe(false)
  expect(await saveItem(key)).toBe(false)
  expect(saves).toEqual([])
  expect(edits().failure).toEqual({ kind: 'changed' })
  // Takes "Theirs" as the new baseline, so the same check no longer finds a foreign change.
  expect(await replaceStored(key)).toBe(true)
  expect(saves).toEqual([{ title: 'Mine' }])

  editField(key, 'title', 'Again')
  dropEdits(key)
  expect([shown('title'), hasUnsavedFields(edits())]).toEqual(['Theirs', false])
})

test('what was typed comes back when its item could not be deleted', async () => {
  editField(key, 'title', 'Mine')
  const refuse = async () => {
    // The edit is already gone while the deletion runs, so closing the page then would save
    // nothing.
    expect(shown('title')).toBe('Old')
    throw new Error('No')
  }
  await expect(deleteItem(key, refuse)).rejects.toThrow('No')
  expect(shown('title')).toBe('Mine')
})

test('what a crash has left is there again, unless it had been saved, and nothing of it remains once it is', async () => {
  const texts = new Map<string, string>()
  const localStorage = {
    getItem: (name: string) => texts.get(name) ?? null,
    setItem: texts.set.bind(texts),
    removeItem: texts.delete.bind(texts),
  }
  vi.stubGlobal('window', { localStorage })
  const kept = () => [...texts].filter(([name]) => name.includes(key)).map(([, text]) => JSON.parse(text))
  editField(key, 'text', 'Half a tho')
  expect(kept()).toMatchObject([{ values: { text: { value: 'Half a tho', seen: 'Old text' } } }])
  dropEdits(key)
  expect(kept()).toEqual([])

  // What was left is read only when a page opens, so this needs an item that isn't open yet, with
  // its text in storage before `tell`.
  key = itemEditsKey(['test', 'crashed'])
  // The title equals what is stored now, so it counts as saved and stays out; only the text comes
  // back.
  const values = { title: { value: 'Old', seen: 'Older' }, text: { value: 'Half a thought', seen: 'Old text' } }
  texts.set(`morvalen.left-form:${key}`, JSON.stringify({ page: 'gone', values }))
  tell()
  await vi.waitFor(() => expect([shown('title'), shown('text')]).toEqual(['Old', 'Half a thought']))
  expect(await saveItem(key)).toBe(true)
  expect([saves, kept()]).toEqual([[{ text: 'Half a thought' }], []])
})

test('leaving the page saves what differs, and nothing else', async () => {
  // Differs from "Old" by a space only, which counts as the same value.
  editField(key, 'title', 'Old ')
  leaveItem(key)
  expect(saves).toEqual([])
  // Leaving without unsaved changes has forgotten the item, so it must be reported again before
  // the next edit.
  tell()
  editField(key, 'text', 'New text')
  leaveItem(key)
  await vi.waitFor(() => expect(edits()).toBe(noEdits))
  expect(saves).toEqual([{ text: 'New text' }])
})
