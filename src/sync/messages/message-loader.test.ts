/*
 * Drives a MessageLoader with a real store registry and a fake client, and reads the outcome from
 * the store or from the limits that were asked for. Messages are numbered by age, so a hole, a
 * lost message or a wrong order shows up in the numbers. Several tests change the store or start
 * another load before the first answer is awaited, so the order of their calls is what they test.
 */
import { expect, test } from 'vitest'
import type { MessageRecord, MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { ChildStoreRegistry } from '../directories/child-store-registry'
import { MessageLoader } from './message-loader'
import { buildVisibleMessageList } from './visible-message-list'

const target = { directory: '/project', sessionID: 's' }

const message = (number: number): MessageRecord => {
  return { id: `m${number}`, sessionID: 's', role: 'user', time: { created: number } } as MessageRecord
}

/** A session of 1000 messages. `answer` waits until the test lets the server speak. */
function openHistory(answer: () => Promise<void> = async () => {}) {
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  // Noted before the answer is awaited, so requests of overtaken loads count too.
  const asked: (number | undefined)[] = []
  const loader = new MessageLoader(registry, {
    runtimeKey: 'test',
    client: {
      async getSessionMessages(_sessionID, { limit = 100, cursor } = {}) {
        asked.push(limit)
        await answer()
        // The cursor is the number of the newest message on the next page: the first 100 are 901
        // to 1000 with cursor 900, and the page after that is 801 to 900.
        const newest = cursor ? Number(cursor) : 1_000
        const items = Array.from({ length: limit }, (_, index): MessageWithParts => ({
          info: message(newest - limit + 1 + index),
          parts: [],
        }))
        return { items, cursor: { next: String(newest - limit) } }
      },
    },
  })
  const store = registry.ensureChild(target.directory, { bootstrap: false })
  const numbers = () => (store.getState().message.s ?? []).map(({ time }) => time.created)
  return { loader, store, asked, numbers }
}

test('messages that events brought long before leave no hole in front of the newest ones', async () => {
  const { loader, store, numbers } = openHistory()
  // Message 1000 overlaps the first page, but nothing has read what lies between 4 and 901. Were 3
  // and 4 kept, paging on from 900 would leave that gap in the list.
  store.setState({ message: { s: [message(3), message(4), message(1_000)] } })
  loader.markHistoryStale()
  await loader.ensure(target)
  expect([numbers()[0], numbers().length]).toEqual([901, 100])
  await loader.loadOlder(target)
  expect([numbers()[0], numbers().length]).toEqual([801, 200])
})

test('older messages stay above a prompt that is on its way', async () => {
  const { loader, numbers } = openHistory()
  await loader.ensure(target)
  loader.optimisticAdd({ ...target, message: message(1_001), parts: [] })
  await loader.loadOlder(target)
  expect(numbers()).toEqual(Array.from({ length: 201 }, (_, index) => 801 + index))
})

test('a prompt that arrives while the end of the history is read after an outage stays', async () => {
  const { loader, numbers } = openHistory()
  await loader.ensure(target)
  loader.optimisticAdd({ ...target, message: message(1_001), parts: [] })
  loader.markHistoryStale()
  const reading = loader.refreshTail(target, 30)
  // The refresh noted the held messages while the prompt was still optimistic. Once confirmed it
  // no longer has that protection, and the tail of 971 to 1000 lacks it, so it may stay only
  // because it was not among those noted.
  loader.optimisticConfirm({ ...target, messageID: 'm1001' })
  await reading
  expect(numbers().at(-1)).toBe(1_001)
})

test('a step that begins while the history is read comes behind it, also before a prompt', async () => {
  for (const isRead of [false, true]) {
    const { loader, store, numbers } = openHistory()
    const opening = loader.ensure(target)
    // The load has begun with an empty store, so 1001 counts as newer than the page and belongs at
    // index 100, right behind 901 to 1000.
    store.setState({ message: { s: [message(1_001)] } })
    // What waits for its turn is in the history already.
    if (isRead) store.setState({ message: { s: [message(1_001), message(1_000)] } })
    else loader.optimisticAdd({ ...target, message: message(1_002), parts: [] })
    await opening
    expect([numbers()[0], numbers()[100]]).toEqual([901, 1_001])
  }
})

test('a refresh that is asked for during a forced load is not lost with the load that it overtook', async () => {
  const waiting: (() => void)[] = []
  const { loader, asked } = openHistory(() => new Promise((resolve) => waiting.push(resolve)))
  void loader.ensure(target)
  void loader.refreshTail(target, 30)
  const forced = loader.ensure(target, { force: true })
  // The refresh to 30 waits for the first load, which the forced one overtook. This one must queue
  // behind the forced load instead of sharing that promise, which ends without reading.
  const refreshed = loader.refreshTail(target, 40)
  // Emptying the array lets the poll below see the request of the queued refresh alone.
  for (const resolve of waiting.splice(0)) resolve()
  await forced
  await expect.poll(() => waiting.length).toBe(1)
  waiting[0]!()
  await refreshed
  expect(asked).toEqual([100, 100, 40])
})

test('a revert to a message that does not exist hides nothing, one to an older message all that is loaded', async () => {
  // Without a next cursor the two messages are the whole session, so the unknown revert point sets
  // nothing aside. With one it counts as older than both, and both are hidden.
  for (const [next, visible] of [
    [undefined, 2],
    ['older', 0],
  ] as const) {
    const registry = new ChildStoreRegistry({ seedsSessions: () => false })
    const items = [message(1), message(2)].map((info): MessageWithParts => ({ info, parts: [] }))
    const getSessionMessages = async () => ({ items, cursor: next ? { next } : {} })
    const client = { getSessionMessages }
    const store = registry.ensureChild(target.directory, { bootstrap: false })
    store.setState({ session: [{ id: 's', revert: { messageID: 'msg_unknown' } } as SessionRecord] })
    await new MessageLoader(registry, { runtimeKey: 'test', client }).refreshTail(target, 30)
    expect(buildVisibleMessageList(store.getState(), 's', undefined).list).toHaveLength(visible)
  }
})
