/*
 * Opens streams of a hub as windows would, publishes into it, and compares what each of them
 * yields. The clock is a fake one, so fifteen seconds pass at once and leftover timers can be
 * counted.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createNoticeHub, type NoticeStreams } from './notice-hub'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function openReader(hub: NoticeStreams) {
  const reader = hub.open().getReader()
  const next = async () => {
    const { value } = await reader.read()
    return value && JSON.parse(new TextDecoder().decode(value).replace(/^data: (.*)\n\n$/, '$1'))
  }
  return { next, close: () => reader.cancel() }
}

test('every window hears of its connection first, then every event, and a heartbeat meanwhile', async () => {
  const hub = createNoticeHub()
  const readers = [openReader(hub), openReader(hub)]
  const connections = await Promise.all(readers.map(async ({ next }) => (await next()).properties.connectionId))
  expect(new Set(connections).size).toBe(2)

  // JSON writes the line break as a backslash and an n, so the event stays on one data line.
  hub.publish('morvalen:project-context-changed', { projectId: 'line\nbreak' })
  vi.advanceTimersByTime(15_000)
  for (const { next, close } of readers) {
    expect(await next()).toEqual({ type: 'morvalen:project-context-changed', properties: { projectId: 'line\nbreak' } })
    expect(await next()).toEqual({ type: 'morvalen:heartbeat', properties: {} })
    await close()
  }
  // The heartbeat ends with the last reader, so no timer may be left here.
  expect(vi.getTimerCount()).toBe(0)
})

test('a window that stops reading is sent away before it fills the memory; the others go on', async () => {
  const hub = createNoticeHub()
  const [slow, quick] = [openReader(hub), openReader(hub)]
  await quick.next()
  for (let index = 0; index < 100; index += 1) {
    hub.publish('morvalen:file-open-request', { path: 'x'.repeat(100_000) })
    expect(await quick.next()).toMatchObject({ type: 'morvalen:file-open-request' })
  }
  let left = 0
  while (await slow.next()) left += 1
  // The ready event and ten events of about 100,000 bytes stay below 1,048,576 bytes, the eleventh
  // goes over it, and the twelfth closes the stream. So 12 are left to read.
  expect(left).toBeLessThan(15)
  await quick.close()
})
