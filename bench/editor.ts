/*
 * Builds the editor page with Vite, serves it to a browser and compares our editor with the bare
 * library on a long generated text. Opening is timed in alternating rounds and reduced to medians.
 * Key times come afterwards, from whichever editor was opened last, so the order of these calls
 * decides what they describe.
 */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from '@playwright/test'
import { build } from 'vite'
import { serveGallery } from '../e2e/gallery'
import { findChromium } from '../scripts/chromium.mjs'
import { describeKeys, timeKeys } from './composer'
import type { EditorBenchPage } from './editor-page'
import { type Figure, median } from './figure'
import { benchProject } from './processes'

declare const bench: EditorBenchPage

const rounds = 9
const root = fileURLToPath(new URL('..', import.meta.url))

/** A file of 20,000 lines in the editor: until somebody can type in it, and while they do. */
export async function figures(): Promise<Figure[]> {
  const folder = join(benchProject, 'editor')
  const input = fileURLToPath(new URL('editor-page.html', import.meta.url))
  await build({ root, mode: 'gallery', logLevel: 'error', build: { outDir: folder, rolldownOptions: { input } } })
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
  try {
    const page = await browser.newPage({ reducedMotion: 'reduce' })
    await serveGallery(page, folder)
    await page.goto('http://gallery.localhost/bench/editor-page.html')
    // The page's script sets this global as its last step; a call to `bench` before that would
    // fail.
    await page.waitForFunction('window.bench')
    const open = (seed: number, isPlain: boolean) =>
      page.evaluate(([text, plain]) => bench.timeOpening(text, plain), [writeFile(seed), isPlain] as const)

    const [ours, plain]: [number[], number[]] = [[], []]
    // The first round also loads the language.
    for (let round = 0; round <= rounds; round++) {
      const times = [await open(round, false), await open(round, true)] as const
      // Because the loop runs to `<=`, there are ten passes, of which nine count.
      if (round === 0) continue
      ours.push(times[0])
      plain.push(times[1])
    }
    // Each round ends with the plain editor, so that one is still open here. Ours has to be opened
    // again before its keys are timed.
    const plainKeys = await timeKeys(page)
    await open(0, false)
    const keys = await timeKeys(page)
    return [
      {
        name: 'File of 20,000 lines, until a letter is typed',
        value: median(ours),
        baseline: median(plain),
        unit: 'ms',
        against: 'library alone',
        aim: 'at most 1.5 times that',
      },
      ...describeKeys('File of 20,000 lines, key to paint', keys, plainKeys, 'library alone'),
    ]
  } finally {
    await browser.close()
  }
}

function writeFile(seed: number): string {
  return Array.from({ length: 20_000 }, (_, line) => {
    return line % 5 === 4 ? '}' : `  const value${line} = await read('file-${seed}-${line}.txt', { retries: ${line % 5} })`
  }).join('\n')
}
