/*
 * Builds the bench page with Vite, opens it in Chromium and measures the renderer from outside the
 * page. Two kinds of figures come out: how long a finished answer takes until it is painted and
 * coloured, and how long the frames take while a text grows. Each has a baseline from the same
 * page, either the bare parser with its markup or plain text. The measurements run one after the
 * other, because they all draw into the same place.
 */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from '@playwright/test'
import { build } from 'vite'
import { timeFrames } from '../e2e/frame-times'
import { serveGallery } from '../e2e/gallery'
import { findChromium } from '../scripts/chromium.mjs'
import type { Figure } from './figure'
import { median, percentile } from './figure'
import type { MarkdownBenchPage } from './markdown-page'
import { benchProject } from './processes'

/**
 * Exists only inside the page. The callbacks given to `page.evaluate` are sent there as source, so
 * they can use this name but no variable of this module; what they need has to be passed as an
 * argument.
 */
declare const bench: MarkdownBenchPage

const rounds = 7
const root = fileURLToPath(new URL('..', import.meta.url))

/** A long answer all at once, and long code and many tables while they are written. */
export async function figures(): Promise<Figure[]> {
  // Lies in the home folder of the bench, which `stopAll` removes.
  const folder = join(benchProject, 'markdown')
  const input = fileURLToPath(new URL('markdown-page.html', import.meta.url))
  await build({ root, mode: 'gallery', logLevel: 'error', build: { outDir: folder, rolldownOptions: { input } } })
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
  try {
    const page = await browser.newPage({ reducedMotion: 'reduce' })
    await serveGallery(page, folder)
    await page.goto('http://gallery.localhost/bench/markdown-page.html')
    // The page sets this in its last statement, so once it is there, all its functions are too.
    await page.waitForFunction('window.bench')
    return [
      ...(await measureAnswer(page)),
      await measureWriting(page, 'Code of 2,000 lines', writeCode(2_000), { from: 0.85, charactersPerSecond: 7_000 }),
      await measureWriting(page, 'Answer with 50 tables', writeTables(50), { from: 0.85, charactersPerSecond: 1_000 }),
    ]
  } finally {
    await browser.close()
  }
}

/**
 * Each pair holds our time and the baseline of the same round. If parsing takes 30 ms and painting
 * the markup 50 ms, the baseline of that round is 80 ms.
 */
async function measureAnswer(page: Page): Promise<Figure[]> {
  const painted: number[][] = []
  const coloured: number[][] = []
  // Highlighter and grammar load with the first answer, which doesn't count.
  for (let round = 0; round <= rounds; round++) {
    const text = writeAnswer(200 * 1024, round)
    const answer = await page.evaluate((written) => bench.timeAnswer(written), text)
    const parser = await page.evaluate((written) => bench.timeParser(written), text)
    for (const [times, { time, html }] of [
      [painted, answer.painted],
      [coloured, answer.coloured],
    ] as const) {
      // This markup is what our renderer left in the page, so the baseline paints the same
      // elements. Both moments are drawn again for themselves, as colours can change the markup.
      const drawing = await page.evaluate((markup) => bench.timeMarkup(markup), html)
      if (round > 0) times.push([time, parser + drawing])
    }
  }
  const figureOf = (name: string, times: number[][]): Figure => ({
    name,
    value: median(times.map(([ours = NaN]) => ours)),
    baseline: median(times.map(([, bare = NaN]) => bare)),
    unit: 'ms',
    against: 'parser alone and its markup painted',
  })
  return [
    { ...figureOf('Answer of 200 KB, from text to painted', painted), aim: 'under 1.5 times that' },
    figureOf('Answer of 200 KB, until its code has colours', coloured),
  ]
}

/**
 * Here `from` is a share of the text between 0 and 1, while `write` in the page wants a number of
 * characters. `frameOf` converts it.
 */
type Speed = { from: number; charactersPerSecond: number }

/** Only the end is written, because that is where it costs most. */
async function measureWriting(page: Page, name: string, text: string, speed: Speed): Promise<Figure> {
  const frameOf = async (isPlain: boolean) => {
    // With 0.85, a text of 100,000 characters begins with 85,000. The other 15,000 take a little
    // over two seconds at 7,000 a second.
    const options = { ...speed, from: Math.floor(text.length * speed.from), isPlain }
    await page.evaluate(() => bench.clear())
    // Draws the beginning ahead, so that its cost isn't in the timed frames. One character more
    // than `from` is needed, because `write` draws nothing if the text ends there.
    await page.evaluate(([written, how]) => bench.write(written.slice(0, how.from + 1), how), [text, options] as const)
    await page.waitForTimeout(2_000)
    const frames = await timeFrames(page, () => page.evaluate(([written, how]) => bench.write(written, how), [text, options] as const))
    return percentile(frames, 95)
  }
  // Ours runs first and the bare text after it, never both at once. Each run clears the page of
  // what the other left.
  return {
    name: `${name} being written: our time a frame, 95 of 100`,
    value: await frameOf(false),
    baseline: await frameOf(true),
    unit: 'ms',
    against: 'bare text',
    aim: 'under 8 ms',
  }
}

// ---- texts

/** No two sections are the same, and no two answers: what was rendered once is remembered. */
function writeAnswer(length: number, seed: number): string {
  // Only whole sections are added, so the text can be somewhat longer than asked, but never ends
  // inside a table or a block of code.
  let text = ''
  for (let index = 0; text.length < length; index++) text += writeSection(`${seed}-${index}`)
  return text
}

/**
 * The name is in every kind of block. For `0-3` the function in the code becomes `upload0_3`, as a
 * hyphen can't be part of an identifier; `replace` changes only the first one, and these names
 * have just one.
 */
function writeSection(name: string): string {
  return `## Step ${name}

${writeParagraph(name, 4)}

${writeParagraph(`before ${name}`, 5)}

1. It restarts and refuses connections for a second or two.
2. The key is wrong, and trying ${name} again can’t help.
   - Mostly a typo in \`STORAGE_KEY\`, see [the list of keys](https://storage.example.com/${name}).

\`\`\`ts
export async function upload${name.replace('-', '_')}(file: Blob, key: string) {
  try {
    return await store.put(key, file)
  } catch (error) {
    // Tries once more
    log.warn('upload failed', { key, error })
    await wait(400)
    return store.put(\`\${key}-${name}\`, file)
  }
}
\`\`\`

${writeParagraph(`after ${name}`, 6)}

| Case ${name} | Before | After |
| --- | ---: | ---: |
| Service is up | 82 ms | 82 ms |
| Service restarts | fails | 510 ms |

`
}

/**
 * The sentences within a paragraph are all the same. Only the name tells paragraphs apart, which
 * is why the callers put `before` and `after` in front of it.
 */
function writeParagraph(name: string, sentences: number): string {
  const sentence = `The service answers *too late* for \`upload ${name}\`, and the **file** is lost without anybody knowing why.`
  return Array.from({ length: sentences }, () => sentence).join(' ')
}

/**
 * The block has no closing fence, like one that is still being written, so to the parser every
 * line up to the end is code.
 */
function writeCode(lines: number): string {
  const code = Array.from({ length: lines }, (_, line) => `  const value${line} = await read('file-${line}.txt', { retries: ${line % 5} })`)
  return ['```ts', ...code].join('\n')
}

/**
 * Each table has eight rows under its head, so 50 tables have 400. The empty line and the sentence
 * between them keep two tables from becoming one.
 */
function writeTables(count: number): string {
  const head = ['| Step | What happens | Tries |', '| --- | --- | ---: |']
  const writeRow = (table: number, row: number) => `| \`step-${table}-${row}\` | Answers after ${row * 40} ms | ${row} |`
  const rows = (table: number) => Array.from({ length: 8 }, (_, row) => writeRow(table, row))
  const tables = Array.from({ length: count }, (_, table) => [...head, ...rows(table)].join('\n'))
  return tables.join('\n\nAnd the next run:\n\n')
}
