/*
 * Runs the inline script of public/extension-host.html outside a browser and checks when it tells
 * the application that a page says too much. openHost gives the script a made-up parent, document
 * and clock, and keeps the listener that it registers. The tests move the clock on, speak as the
 * page or as the application, and then look for "mv-too-much" among what the parent was told.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

const page = readFileSync(new URL('../../../public/extension-host.html', import.meta.url), 'utf8')
const [, script = ''] = /<script>([^]*)<\/script>/.exec(page) ?? []

type Said = { source: unknown; data: unknown }

/** Opens the page of an extension, and answers what its host tells the application. `wait`: in seconds. */
function openHost() {
  const told: { type: string }[] = []
  let now = 0
  let hear = (_said: Said) => {}
  const frame = { contentWindow: { postMessage() {} }, remove() {}, matches: () => false }
  const parent = { postMessage: (message: { type: string }) => told.push(message) }
  const document = { createElement: (name: string) => (name === 'iframe' ? frame : {}), head: { append() {} }, body: { append() {} } }
  const world = {
    parent,
    document,
    window: {},
    performance: { now: () => now },
    CSS: { supports: () => false },
    navigator: {},
    // One listener is kept, whatever its event type: a second registration would take the place of
    // the first.
    addEventListener: (_type: string, listener: typeof hear) => void (hear = listener),
  }
  // oxlint-disable-next-line no-new-func -- the script of a file in this repository
  new Function(...Object.keys(world), script)(...Object.values(world))
  hear({ source: parent, data: { type: 'mv-show-extension', address: '/' } })
  return {
    wait: (seconds: number) => void (now += seconds * 1_000),
    say: (data: unknown) => hear({ source: frame.contentWindow, data }),
    ask: (message: object) => hear({ source: parent, data: { type: 'mv-tell', message } }),
    isStopped: () => told.some(({ type }) => type === 'mv-too-much'),
  }
}

const file = 'x'.repeat(7_000_000)

// Columns: messages a second, text, how many, and whether the page is stopped. 2,000 messages at
// 80 a second take 25 seconds and bring 4.8 million characters a second, which is too much; four
// of 7 million at nearly the same moment are not.
test.each<[string, number, string, number, boolean]>([
  ['talks now and then', 20, 'x'.repeat(1_000), 2_000, false],
  ['says hundreds of things a second', 400, '', 4_000, true],
  ['says long things all the time', 80, 'x'.repeat(60_000), 2_000, true],
  ['tells of four files at once', 1e9, file, 4, false],
  ['says more at once than anybody could read', 1e9, file + file, 1, true],
])('a page that %s', (_name, eachSecond, text, count, isStopped) => {
  const host = openHost()
  for (let index = 0; index < count; index++) {
    host.wait(1 / eachSecond)
    host.say({ text })
  }
  expect(host.isStopped()).toBe(isStopped)
})

// 350 million characters in 20 seconds, far more a second than the long talker above, but here a
// request comes before each answer.
test('a page in which somebody edits a large file may hand it over as often as it is asked to', () => {
  const host = openHost()
  for (let index = 0; index < 50; index++) {
    host.wait(0.4)
    host.ask({ type: 'file-snapshot' })
    host.say({ content: file })
  }
  expect(host.isStopped()).toBe(false)
})
