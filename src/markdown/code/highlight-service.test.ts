/*
 * Runs the highlight service without a worker: requests go in by a function call and answers come
 * back through a callback. `startService` pairs the two by number, so a test can await each
 * answer. Most tests share one service and the grammars it has loaded; those that depend on a
 * fresh start or on the numbering make their own. Markup made step by step is compared with that
 * of a full pass.
 */
import { createOnigurumaEngine } from 'shiki/engine/oniguruma'
import { describe, expect, test, vi } from 'vitest'
import type { HighlightAnswer, HighlightRequest } from './highlight-protocol'
import { createHighlightService } from './highlight-service'

/**
 * Distributes over the union. A plain `Omit` would keep only the fields that all requests share
 * and lose `fromLine` or `theme`.
 */
type WithoutId<Request> = Request extends { id: number } ? Omit<Request, 'id'> : never

function startService() {
  const answers: HighlightAnswer[] = []
  const waiting = new Map<number, (answer: HighlightAnswer) => void>()
  const receive = createHighlightService(
    () => createOnigurumaEngine(import('shiki/wasm')),
    (answer) => {
      answers.push(answer)
      waiting.get(answer.id)?.(answer)
    },
  )
  let id = 0
  const ask = (request: WithoutId<HighlightRequest>) =>
    new Promise<HighlightAnswer>((resolve) => {
      // The resolver is stored under the new number before the request is sent, so no answer can
      // come too early for it.
      waiting.set((id += 1), resolve)
      receive({ ...request, id })
    })
  const htmlOf = async (code: string, lang: string, fullPass = false) => {
    const answer = await ask({ type: 'highlight', code, lang, fullPass })
    // An error answer fails the test with its own message instead of a puzzling difference in
    // markup.
    if (answer.type !== 'highlight') throw new Error(JSON.stringify(answer))
    return answer.html
  }
  return { ask, answers, htmlOf }
}

const { ask, htmlOf } = startService()

/**
 * Most of these carry state from one line to the next: open templates, comments and strings,
 * embedded languages, a terminal colour that goes on. The JSON has two characters for each line
 * break.
 */
const samples = {
  ts: 'const text = `first\n  ${second(1)}\nthird` /* a\n\ncomment */\nexport type Name = string\n',
  python: 'def name():\n    """A\n    text"""\n    return f"{value!r}"\n\n',
  html: '<style>\np { color: red }\n</style>\n<script>\nlet a = `\n`\n</script>\n',
  text: 'one <b>\n\ntwo & three\n',
  json: '{\r\n  "a": 1,\r\n  "b": 2\r\n}\r\n',
  ansi: '\u001B[31mred\nstill red\u001B[0m\n',
}

test.each(Object.entries(samples))('code that grows looks like the whole code: %s', async (lang, code) => {
  // Steps of three also cut inside tokens and line breaks: at 13 the JSON ends between the two
  // characters of its second break.
  for (let end = 1; end <= code.length; end += 3) {
    const part = code.slice(0, end)
    // The full pass leaves the incremental highlighter out, so it is an independent measure for
    // the same text.
    expect(await htmlOf(part, lang)).toBe(await htmlOf(part, lang, true))
  }
})

test('a grammar that comes later changes what embeds it, and growing code goes on', async () => {
  // The shared service has already loaded Python for the samples; here it must be missing at
  // first.
  const { htmlOf } = startService()
  const code = '# Title\n\n```python\ndef name():\n'
  await htmlOf(code, 'markdown')
  await htmlOf('pass', 'python')
  const grown = `${code}    return 1\n\`\`\`\n`
  expect(await htmlOf(grown, 'markdown')).toBe(await htmlOf(grown, 'markdown', true))
})

describe('what each request answers', () => {
  const code = 'let a = "<&>"\nlet b'

  test('lines from the one asked for', async () => {
    const whole = await htmlOf(code, 'js')
    for (const fromLine of [0, 1, 2]) {
      const answer = await ask({ type: 'highlightFrom', code, lang: 'js', fromLine })
      if (answer.type !== 'highlightFrom') throw new Error(JSON.stringify(answer))
      // Cutting off the opening and closing markup leaves one piece for each line. This needs a
      // closing part that isn't empty, as a slice up to -0 would be empty.
      const lines = whole.slice(answer.open.length, -answer.close.length).split('\n')
      expect(answer).toMatchObject({ fromLine, lines: lines.slice(fromLine) })
    }
  })

  test('markup of each line, coloured by variables', async () => {
    const answer = await ask({ type: 'highlightLines', code: '**a** <&>\n', lang: 'md' })
    const [first = '', last] = answer.type === 'highlightLines' ? answer.lines : []
    expect(first).toMatch(/^<span style="color:var\(--md-[\w-]+\);font-weight:bold">\*\*<\/span>/)
    expect(first).toContain('&lt;&amp;&gt;')
    // The line break at the end of the code opens a second line, which has no markup.
    expect(last).toBe('')
  })

  test('runs of tokens in a theme that was sent once', async () => {
    const theme = {
      name: 'Mine',
      settings: [{ settings: { foreground: '#111111' } }, { scope: 'string', settings: { foreground: '#222222' } }],
    }
    const tokens = { type: 'highlightTokens', code: 'a "b"', lang: 'js', themeName: 'Mine' } as const
    // Before its record was sent, the name of a theme alone gets an error that mentions it.
    expect(await ask(tokens)).toMatchObject({ type: 'error', message: expect.stringContaining('Mine') })
    const answer = await ask({ ...tokens, theme })
    // `a` and the space make a run of 2, and the string with its quotes, all in one colour, a run
    // of 3.
    expect(answer).toMatchObject({
      lines: [
        [
          [2, '#111111', 0],
          [3, '#222222', 0],
        ],
      ],
    })
    expect(await ask(tokens)).toEqual({ ...answer, id: expect.any(Number) })
  })
})

// `constructor` and `__proto__` can be found on any ordinary object, so a careless lookup would
// take them for languages.
test.each(['nothing-of-this-name', 'constructor', '__proto__', ''])('"%s" is no language, so the code is plain text', async (lang) => {
  expect(await htmlOf('let a < b', lang)).toContain('<span>let a &#x3C; b</span>')
})

test('answers come in the order of the requests, however long a grammar takes', async () => {
  const { answers, htmlOf } = startService()
  // Plain text needs no grammar and could overtake C++, but must wait for its turn.
  await Promise.all([htmlOf('a', 'cpp'), htmlOf('b', 'text'), htmlOf('c', 'json')])
  expect(answers.map(({ id }) => id)).toEqual([1, 2, 3])
})

test('a machine that takes long gets all colours too', async () => {
  const code = 'export const names: string[] = ["a", "b"].map((name) => name.trim())'
  const expected = await htmlOf(code, 'ts')
  let time = 0
  // Each look at the clock costs 40 ms, so 13 of them pass 500 ms, the time after which Shiki by
  // default gives up on a line.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => (time += 40))
  // A full pass, so that the result of the call above can't be reused.
  expect(await htmlOf(code, 'ts', true)).toBe(expected)
  expect(time).toBeGreaterThan(500)
  clock.mockRestore()
})

test('a highlighter that could not start is tried again', async () => {
  let tries = 0
  const received: HighlightAnswer[] = []
  const receive = createHighlightService(
    () => {
      tries += 1
      return tries === 1 ? Promise.reject(new Error('offline')) : createOnigurumaEngine(import('shiki/wasm'))
    },
    (answer) => received.push(answer),
  )
  const request = { type: 'highlightLines', code: 'a', lang: 'text' } as const
  receive({ ...request, id: 1 })
  // Sent before the first failure is known: only request 1 may suffer from it, and request 2 has
  // to start the engine again.
  receive({ ...request, id: 2 })
  await expect
    .poll(() => received)
    .toEqual([
      { type: 'error', id: 1, message: 'offline' },
      { type: 'highlightLines', id: 2, lines: ['<span>a</span>'] },
    ])
})
