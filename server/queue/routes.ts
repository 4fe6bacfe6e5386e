/*
 * Serves the HTTP routes through which a session's queued messages are added, ordered, removed,
 * taken out and held back. Changes to a queue go through `book.change` as a function from the
 * present queue to the next one, so a route decides on the state the book hands it, not on an
 * earlier copy. `book.sending` names the item of a session that is being delivered, and removal
 * and eviction pass over it. Holds live in memory here, are mirrored into `book.held`, and end
 * with a call to `delivery.consider`.
 */
import { randomUUID } from 'node:crypto'
import { longestQueue, queueAddition, queueHold, queueOrder, queueTake } from '../../src/contract/message-queue'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { readIfKnown, sessionPath } from '../opencode/ask-opencode'
import type { Room } from '../services'
import { Delivery } from './delivery'
import { type StoredItem, withoutItems, withoutMessageIds } from './queue-book'

/** Attachments come whole. */
const largestItem = 64 * 1024 * 1024
/** A window that holds a queue repeats that; one that was closed blocks nothing. */
const holdTime = 90_000

const queuePath = '/api/message-queue/sessions/:id'

/** Messages that wait until their session has nothing else to do. They are delivered whether or not a window is open. */
export const queueRoom: Room<'queues'> = ({ http }, services) => {
  const book = services.queues
  const delivery = new Delivery(services, book)
  /** By session and holder. */
  const holds = new Map<string, Map<string, ReturnType<typeof setTimeout>>>()

  /** Removes the items that `choose` names, of those that are not being delivered, and answers them with the change. */
  async function remove(sessionId: string, choose: (items: StoredItem[]) => StoredItem[], requestId?: string) {
    // Filled inside the callback, since only there is the present queue known; it stays empty if
    // the callback doesn't run.
    let chosen: StoredItem[] = []
    const change = await book.change(
      sessionId,
      (queue) => {
        chosen = choose(queue.items.filter(({ id }) => id !== book.sending.get(sessionId)))
        return withoutItems(queue, (item) => chosen.includes(item))
      },
      { requestId },
    )
    return { change, items: chosen.map(withoutMessageIds) }
  }

  async function take(sessionId: string, request: Request, onlyId?: string) {
    const { requestId, itemIds } = await readBody(request, queueTake)
    // Must come before the removal: a message that OpenCode already has would otherwise be handed
    // back as if unsent. If this can't be settled, the request ends with 409 and the queue keeps
    // its items.
    await delivery.dropArrived(sessionId).catch(() => {
      throw new HttpFailure(409, 'OpenCode cannot say at the moment whether it has this message already.')
    })
    const wanted = onlyId ? [onlyId] : itemIds
    // With neither `onlyId` nor `itemIds` everything matches, while an empty `itemIds` matches
    // nothing. Scheduled tasks stay in the queue even when named.
    const isWanted = ({ id, scheduledTask }: StoredItem) => !scheduledTask && (wanted?.includes(id) ?? true)
    return remove(sessionId, (items) => items.filter(isWanted), requestId)
  }

  http.get('/api/message-queue', () => answerJson(book.snapshot()))

  http.post(`${queuePath}/items`, async ({ req }) => {
    // `toSpliced` cuts a position beyond the end down to the length, so `Infinity` appends and 0
    // puts the item first.
    const { directory, item, position = Infinity } = await readBody(req.raw, queueAddition, largestItem)
    const sessionId = req.param('id')
    // While OpenCode can't say, the message waits like all others.
    const canSay = services.openCode.state(directory).ready
    const session = canSay ? await readIfKnown(services.openCode, sessionPath(sessionId)).catch(() => undefined) : undefined
    // Only null means the session is gone; undefined covers both "not ready" and a failed read,
    // and lets the message in.
    if (session === null) throw new HttpFailure(404, 'This session was deleted.', { code: 'gone' })
    const change = await book.change(
      sessionId,
      (queue) => {
        const isWaiting = ({ id }: StoredItem) => id !== book.sending.get(sessionId)
        // Oldest by creation, not by place, since the queue may have been reordered. It gives way
        // only when the queue is full, and `position` then counts in the list without it.
        const [oldest] = queue.items.filter(isWaiting).toSorted((one, other) => one.createdAt - other.createdAt)
        const items = queue.items.filter((held) => queue.items.length < longestQueue || held !== oldest)
        return {
          ...queue,
          directory,
          items: items.toSpliced(position, 0, { ...item, id: `queued-${randomUUID()}`, createdAt: Date.now() }),
        }
      },
      { requestId: item.requestId },
    )
    return answerJson(change)
  })

  http.put(`${queuePath}/order`, async ({ req }) => {
    const { itemIds } = await readBody(req.raw, queueOrder)
    // Items that aren't named share the place after all named ones, and the stable sort keeps
    // their order: a, b, c, d with `itemIds` c, a get places 1, 2, 0, 2 and become c, a, b, d.
    const placeOf = ({ id, requestId }: StoredItem) => {
      const place = itemIds.findIndex((named) => named === id || named === requestId)
      return place < 0 ? itemIds.length : place
    }
    const sort = (items: StoredItem[]) => items.toSorted((one, other) => placeOf(one) - placeOf(other))
    return answerJson(await book.change(req.param('id'), (queue) => ({ ...queue, items: sort(queue.items) })))
  })

  http.delete(queuePath, async ({ req }) => answerJson((await remove(req.param('id'), (items) => items)).change))

  http.delete(`${queuePath}/items/:itemId`, async ({ req }) => {
    const [itemId, requestId = ''] = [req.param('itemId'), req.query('requestId')]
    const { change, items } = await remove(req.param('id'), (all) => all.filter(({ id }) => id === itemId), requestId)
    // An earlier try may have removed it, with only the answer lost.
    return answerJson({ ...change, isRemoved: items.length > 0 || book.itemsOfRequest(requestId).includes(itemId) })
  })

  http.post(`${queuePath}/items/:itemId/take`, async ({ req }) => {
    const {
      change,
      items: [item],
    } = await take(req.param('id'), req.raw, req.param('itemId'))
    // Reached when the item is gone, is being delivered or belongs to a scheduled task. The route
    // for several items answers an empty list instead.
    if (!item) throw new HttpFailure(409, 'This message can no longer be taken out of the queue.')
    return answerJson({ ...change, item })
  })

  http.post(`${queuePath}/take`, async ({ req }) => {
    const { change, items } = await take(req.param('id'), req.raw)
    return answerJson({ ...change, items })
  })

  http.post(`${queuePath}/requests/:requestId/settle`, async ({ req }) => {
    return answerJson({ itemIds: await book.settle(req.param('id'), req.param('requestId')) })
  })

  http.put(`${queuePath}/hold`, async ({ req }) => {
    const { held, holder } = await readBody(req.raw, queueHold)
    const sessionId = req.param('id')
    const holders = holds.get(sessionId) ?? new Map<string, ReturnType<typeof setTimeout>>()
    // Runs on request or when the timer ends. The session stays held until its last holder has
    // left.
    const release = () => {
      holders.delete(holder)
      if (holders.size > 0) return
      holds.delete(sessionId)
      if (book.held.delete(sessionId)) book.announce(sessionId)
      delivery.consider(sessionId)
    }
    // Without this, the earlier timer would end a renewed hold too soon: one taken at 0 s and
    // repeated at 60 s lasts until 150 s, not 90 s.
    clearTimeout(holders.get(holder))
    if (held) {
      // `unref` keeps a pending hold from delaying the exit of the process.
      holds.set(sessionId, holders.set(holder, setTimeout(release, holdTime).unref()))
      book.held.add(sessionId)
      book.announce(sessionId)
    } else release()
    return new Response(null, { status: 204 })
  })
}
