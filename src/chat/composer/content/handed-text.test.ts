/*
 * Runs the hand-over of two session texts against a map in place of the browser's records, from
 * taking the words out of the composer to putting them back.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { sessionContentPlace } from '../../../sessions/drafts/content-place'
import { createTestBrowser } from '../../../shell/test-browser'

/**
 * Keeps insertion order, which readHandedText relies on when it takes the last record as the
 * newest.
 */
const records = new Map<string, { id: string }>()

vi.mock('../../../runtime/draft-database', () => ({
  readRecords: async (owner: string) => (owner === 'handed-text' ? [...records.values()] : []),
  changeRecords: async (_owner: string, added: readonly { id: string }[], removedIds: readonly string[] = []) => {
    for (const id of removedIds) records.delete(id)
    for (const item of added) records.set(item.id, item)
    // Anything falsy would make handOverText answer null and leave the words in the composer.
    return true
  },
  deleteRecords: async () => {},
}))

afterEach(() => vi.unstubAllGlobals())

test('two small windows hand over their words while the first ones still wait, and each text arrives once', async () => {
  createTestBrowser().openWindow(new Map())
  // Imported only once the window exists, since stored-attachments reads session storage while it
  // loads.
  const { changeComposerText, getComposerText } = await import('./composer-texts')
  const { goOnWith, handOverText, readHandedText } = await import('./handed-text')
  const places = ['a', 'b'].map((sessionId) => ({ runtimeKey: 'local', directory: '/work', sessionId }))
  const handed = []
  for (const place of places) {
    changeComposerText(place, { text: `for ${place.sessionId}` })
    await handOverText(sessionContentPlace(place))
    handed.push((await readHandedText())!)
  }
  const read = () => places.map((place) => getComposerText(place).text)
  expect(read()).toEqual(['', ''])
  // The order is b, a, a, b: each second call finds its id gone and adds nothing.
  for (const text of [...handed.toReversed(), ...handed]) await goOnWith(text)
  expect(read()).toEqual(['for a', 'for b'])
  expect(await readHandedText()).toBeNull()
})
