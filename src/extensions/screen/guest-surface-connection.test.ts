/*
 * Runs the connection against fake sockets and a fake clock, so that pauses of minutes pass at
 * once. `connect` builds a connection whose dependencies record each opened socket, and whose
 * handlers record states and pictures. The tests then play the server by calling what the
 * connection has set on the latest socket.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RuntimeSocket } from '../../runtime/transport'
import { GuestSurfaceConnection, type GuestSurfaceConnectionState } from './guest-surface-connection'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

async function connect() {
  const sockets: (RuntimeSocket & { readyState: number })[] = []
  const states: GuestSurfaceConnectionState[] = []
  const pictures: number[] = []
  // The connection asks for `isPaused` through a closure, so a test changes it in place. `wake` is
  // the listener registered at the moment, and does nothing once the connection listens no more.
  const world = { isPaused: false, wake: () => {} }
  const connection = new GuestSurfaceConnection(
    'lamp',
    {
      onConnection: (state) => states.push(state),
      onFrame: ({ seq }) => pictures.push(seq),
      onControl: () => {},
    },
    {
      refreshAuth: async () => {},
      clearUrlAuthToken: () => {},
      isPaused: () => world.isPaused,
      onWake: (listener) => ((world.wake = listener), () => (world.wake = () => {})),
      openSocket() {
        const socket = { readyState: 1, send: () => {}, close: () => {}, onopen: null, onmessage: null, onerror: null, onclose: null }
        sockets.push(socket)
        return socket
      },
    },
  )
  const passing = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)
  const last = () => sockets.at(-1)!
  const say = (message: object) => last().onmessage!({ data: JSON.stringify(message) })
  const lose = () => last().onclose!({ code: 1006, reason: '' })
  connection.start()
  // Even zero milliseconds let the awaited `refreshAuth` settle, and the first socket is opened
  // only after it.
  await passing(0)
  return { connection, sockets, states, pictures, world, passing, say, lose, last }
}

const header = (seq: number) => ({ type: 'frame', seq, width: 1, height: 1, mime: 'image/png', agentActive: false })

test('takes a picture for the header right before it, and none of an earlier connection', async () => {
  const { say, last, pictures, lose, passing } = await connect()
  say(header(1))
  say(header(2))
  // Header 2 has replaced header 1, so these bytes count as picture 2. The next ones find no
  // header left and are dropped.
  last().onmessage!({ data: new ArrayBuffer(1) })
  last().onmessage!({ data: new ArrayBuffer(1) })
  say(header(3))
  // Header 3 still waits for its bytes here. The new socket, there after 500 ms, must not join its
  // first bytes to it.
  lose()
  await passing(500)
  last().onmessage!({ data: new ArrayBuffer(1) })
  expect(pictures).toEqual([2])
})

test('comes back ever more slowly, at once when somebody looks again, and not after the end', async () => {
  const { connection, sockets, states, world, passing, say, lose } = await connect()
  // No `hello` arrives, so the failures add up: 500 doubles to 8000 at the fifth, and the sixth
  // stays there instead of reaching 16,000.
  for (const pause of [500, 1_000, 2_000, 4_000, 8_000, 8_000]) {
    lose()
    const before = sockets.length
    await passing(pause - 1)
    expect(sockets).toHaveLength(before)
    await passing(1)
    expect(sockets).toHaveLength(before + 1)
  }
  world.isPaused = true
  lose()
  const before = sockets.length
  // The timer of 60,000 ms runs out in this time and opens nothing, but the wake listener outlives
  // it.
  await passing(120_000)
  expect(sockets).toHaveLength(before)
  world.isPaused = false
  world.wake()
  await passing(0)
  expect(sockets).toHaveLength(before + 1)

  say({ type: 'ended', reason: 'stopped' })
  lose()
  await passing(120_000)
  expect(sockets).toHaveLength(before + 1)
  expect(states.at(-1)).toEqual({ status: 'ended', reason: 'stopped' })
  connection.retry()
  await passing(0)
  expect(sockets).toHaveLength(before + 2)
})
