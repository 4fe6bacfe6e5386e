/*
 * Drives the highlight client against a worker class that runs the real highlight service on the
 * thread of the test. Requests arrive through `postMessage`, answers leave through `onmessage`,
 * and words in the code decide whether an answer is late, wrong or missing. Each test loads the
 * client anew and empties the list of workers, because the client keeps its results in module
 * state. The tests then compare the answers, the requests that reached a worker and the number of
 * workers started.
 */
import { resolveObjectURL } from 'node:buffer'
import { createOnigurumaEngine } from 'shiki/engine/oniguruma'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../../lib/pause'
import type * as HighlightClient from './highlight-client'
import type { HighlightRequest, HighlightWorkerMessage } from './highlight-protocol'
import { createHighlightService } from './highlight-service'

/**
 * The real highlighter, on this thread. Code with "hang" in it gets no answer, nor does anything behind it; with "misfit" it gets
 * a wrong one, and with "slow" it takes ten seconds.
 */
class TestWorker {
  static readonly started: TestWorker[] = []
  onmessage: ((event: { data: unknown }) => void) | null = null
  onerror: (() => void) | null = null
  readonly requests: HighlightRequest[] = []
  isTerminated = false
  private isHanging = false
  private busy = Promise.resolve()
  private readonly receive = createHighlightService(
    () => createOnigurumaEngine(import('shiki/wasm')),
    async (answer) => {
      const isSlow = answer.type === 'highlightLines' && answer.lines.some((line) => line.includes('slow'))
      // Slow answers form a chain: three sent together are ready after 10, 20 and 30 seconds, not
      // all after 10.
      if (isSlow) await (this.busy = this.busy.then(() => pause(10_000)))
      const isWrong = answer.type === 'highlightFrom' && answer.lines.some((line) => line.includes('misfit'))
      // Without its first line the answer no longer adds up to the line count of the code, which
      // the client compares.
      this.onmessage?.({ data: isWrong ? { ...answer, lines: answer.lines.slice(1) } : answer })
    },
  )

  constructor() {
    TestWorker.started.push(this)
  }

  postMessage(message: { type: 'init' } | HighlightRequest): void {
    // Recorded before the check for hanging, so that requests without an answer are counted too.
    if (message.type !== 'init') this.requests.push(message)
    // Once set, this stays set: a stuck call blocks everything that is posted after it.
    this.isHanging ||= message.type !== 'init' && message.code.includes('hang')
    if (!this.isHanging) this.receive(message satisfies HighlightWorkerMessage)
  }

  terminate(): void {
    this.isTerminated = true
  }
}

const theme = { name: 'Mine', settings: [{ settings: { foreground: '#111111' } }] }
const requests = () => TestWorker.started.flatMap((worker) => worker.requests)

let client: typeof HighlightClient

beforeEach(async () => {
  // Without this the import below would return the module of the test before, with the results it
  // has cached.
  vi.resetModules()
  vi.stubGlobal('window', globalThis)
  vi.stubGlobal('Worker', TestWorker)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  TestWorker.started.length = 0
  client = await import('./highlight-client')
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('the same code is highlighted once, also when two ask at the same time', async () => {
  expect(client.peekHighlightLines('a\nb', 'js')).toEqual({ cached: false, lines: null })
  const [lines, others] = await Promise.all([client.requestHighlightLines('a\nb', 'js'), client.requestHighlightLines('a\nb', 'js')])
  expect(lines).toHaveLength(2)
  // The same array, not just an equal one: the second call joined the request in flight.
  expect(others).toBe(lines)
  expect(client.peekHighlightLines('a\nb', 'js')).toEqual({ cached: true, lines })
  await client.requestHighlight('a\nb', 'js')
  await client.requestHighlight('a\nb', 'js')
  expect(requests().map(({ type }) => type)).toEqual(['highlightLines', 'highlight'])
})

test('of growing code only new lines travel, and its last state is kept when it stops growing', async () => {
  const code = 'const a = `\n${1}\n`\n// end\n '
  // Asked for as `typescript`, which makes another key, so this result can't answer the calls for
  // `ts` below.
  const expected = await client.requestHighlight(code, 'typescript')
  let html: string | null = null
  for (let end = 1; end <= code.length; end += 1) html = await client.requestHighlight(code.slice(0, end), 'ts', { transient: true })
  expect(html).toBe(expected)
  const growing = requests().filter((request) => request.type === 'highlightFrom')
  expect(growing.at(-1)).toMatchObject({ fromLine: 4 })

  const before = requests().length
  // Without `transient` the recent result moves into the cache, where `peekHighlight` finds it,
  // and nothing is sent.
  expect(await client.requestHighlight(code, 'ts')).toBe(html)
  expect(client.peekHighlight(code, 'ts')).toBe(html)
  expect(requests()).toHaveLength(before)
})

test('an answer that does not fit the code is not shown: the code is highlighted as a whole', async () => {
  // One line comes back where two are due, so the client drops the answer and sends a plain
  // `highlight`, which the test worker leaves intact.
  expect(await client.requestHighlight('a\nmisfit', 'js', { transient: true })).toMatch(/^<pre.*\n.*misfit/)
  expect(requests().map(({ type }) => type)).toEqual(['highlightFrom', 'highlight'])
})

test('a worker that hangs is replaced: what hung stays plain for good, all others get their answer', async () => {
  // Gives the first worker the record of `Mine`, so the later request for that theme travels
  // without it.
  await client.requestHighlightTokens('a', 'js', 'Mine', theme)
  vi.useFakeTimers()
  const hanging = client.requestHighlight('hang', 'js')
  const behind = client.requestHighlightLines('behind', 'js')
  const knownTheme = client.requestHighlightTokens('b', 'js', 'Mine', theme)
  const newTheme = client.requestHighlightTokens('b', 'js', 'Other', { ...theme, name: 'Other' })
  await vi.advanceTimersByTimeAsync(15_000)
  vi.useRealTimers()

  expect(await hanging).toBeNull()
  expect(await behind).toEqual([expect.stringContaining('behind')])
  expect(await newTheme).toEqual([[[1, '#111111', 0]]])
  // Its request carried only the name of the theme, which the new worker has not been told. That
  // failure is not cached, so the same call can succeed below.
  expect(await knownTheme).toBeNull()
  expect(TestWorker.started.map(({ isTerminated }) => isTerminated)).toEqual([true, false])

  const before = requests().length
  // The timeout stored `failed` under this key, so the answer is null without another request.
  expect(await client.requestHighlight('hang', 'js')).toBeNull()
  expect(requests()).toHaveLength(before)
  // The new worker is told the theme again.
  expect(await client.requestHighlightTokens('b', 'js', 'Mine', theme)).toEqual([[[1, '#111111', 0]]])
})

test('a worker with much to do is not taken for one that hangs', async () => {
  // Gets the worker and its highlighter going in real time, before the clock is faked.
  await client.requestHighlightLines('', 'text')
  vi.useFakeTimers()
  const all = Promise.all(['slow 1', 'slow 2', 'slow 3'].map((code) => client.requestHighlightLines(code, 'text')))
  await vi.advanceTimersByTimeAsync(31_000)
  expect(await all).toEqual([['<span>slow 1</span>'], ['<span>slow 2</span>'], ['<span>slow 3</span>']])
  // The third answer takes 30 seconds, twice the time within which the hanging worker above was
  // replaced, yet the worker is kept because answers go on arriving.
  expect(TestWorker.started).toHaveLength(1)
})

test('an error is not remembered, and a worker that broke is replaced by the next request', async () => {
  // With no record the worker can only answer with an error, which must leave nothing in the cache
  // for the next call.
  expect(await client.requestHighlightTokens('a', 'js', 'Mine', undefined as unknown as typeof theme)).toBeNull()
  expect(await client.requestHighlightTokens('a', 'js', 'Mine', theme)).toHaveLength(1)
  const lost = client.requestHighlight('hang', 'js')
  // The worker has to hold the request before it breaks, or there would be nothing to lose. It is
  // the third, after the two for tokens.
  await vi.waitFor(() => expect(requests()).toHaveLength(3))
  TestWorker.started[0]?.onerror?.()
  expect(await lost).toBeNull()
  expect(await client.requestHighlight('a', 'js')).toContain('class="line"')
  expect(TestWorker.started).toHaveLength(2)
})

test('where no worker can be made, code stays plain', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.stubGlobal(
    'Worker',
    class {
      constructor() {
        throw new Error('forbidden')
      }
    },
  )
  expect(await client.requestHighlight('a', 'js')).toBeNull()
  // Growing code takes another path through the client, and it must not keep the failure either.
  expect(await client.requestHighlight('a', 'js', { transient: true })).toBeNull()
  vi.stubGlobal('Worker', TestWorker)
  // The same code and language as above: had the null been cached, this would still be plain.
  expect(await client.requestHighlight('a', 'js')).toContain('class="line"')
})

test('in an editor the worker starts from an object, which loads the script from its own place', async () => {
  const complain = vi.spyOn(console, 'error').mockImplementation(() => {})
  const addresses: string[] = []
  vi.stubGlobal('__VSCODE_CONFIG__', {})
  vi.stubGlobal('location', new URL('http://files.example/page/'))
  vi.stubGlobal(
    'Worker',
    class extends TestWorker {
      constructor(address: string) {
        super()
        addresses.push(address)
      }
    },
  )
  const load = vi.fn(async () => new Response('', { status: 404 }))
  vi.stubGlobal('fetch', load)
  expect(await client.requestHighlight('a', 'text')).toBeNull()
  // The failed load is reported as the second argument of `console.error`.
  expect(String(complain.mock.calls[0]?.[1])).toContain('404')

  load.mockImplementation(async () => new Response('self'))
  expect(await client.requestHighlight('a', 'text')).toContain('class="line"')
  // Just one address for two calls: the load that failed never got as far as making a worker.
  expect(addresses).toEqual([expect.stringMatching(/^blob:/)])
  // Reads the object back by its address to see that it does no more than import the real script
  // by an absolute address.
  expect(await resolveObjectURL(addresses[0] ?? '')?.text()).toMatch(/^import "http:\/\/files\.example\/.*highlight-worker/)
})
