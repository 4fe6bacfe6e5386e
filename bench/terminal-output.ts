/*
 * Shows the same big files in two terminals and compares the time until the end is drawn and the
 * memory that stays. The other terminal is opened with both ways of drawing, and a short trial
 * picks the faster as the baseline. It gets the grid size that the shell reports in ours, so that
 * both wrap lines alike. Each run types a cat command followed by an echo, whose output marks the
 * end that the page waits for.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Browser, Page } from '@playwright/test'
import { build } from 'vite'
import { openWindow } from '../e2e/workspace'
import { type Figure, median } from './figure'
import type { OtherTerminalPage } from './other-terminal-page'
import { benchProject } from './processes'

/**
 * Exists only in the page, where the packed script puts it on the window. Here it can be used just
 * inside functions that are evaluated there.
 */
declare const other: OtherTerminalPage

const megabyte = 1e6
const amount = 100 * megabyte
const rounds = 3
const font = 13

/** Much output in a terminal of ours and in one of `@xterm/xterm`, which get it from the same server in the same way. */
export async function measureOutput(browser: Browser, address: string): Promise<Figure[]> {
  const [sample, all] = [join(benchProject, 'sample.txt'), join(benchProject, 'output.txt')]
  // A twentieth, 5 MB: enough to tell the ways of drawing apart and to warm up both terminals.
  await writeFile(sample, writeOutput(amount / 20))
  await writeFile(all, writeOutput(amount))
  const ours = await openOurs(browser, address)
  // Must be known before the others are opened, since they get their size from it.
  const grid = await readGrid(ours)
  const others = await Promise.all([true, false].map((isFast) => openOther(browser, address, grid, isFast)))
  // Drawing with WebGL is the fastest by far, except on machines that have no graphics card for it.
  const trials: number[] = []
  // One after the other, because trials that run together would slow each other down. A page that
  // couldn't be opened gets Infinity and so loses to one that works.
  for (const page of others) trials.push(page ? await runInOther(page, sample) : Infinity)
  const isFastest = (_page: Page | null, index: number) => trials[index] === Math.min(...trials)
  const fastest = others.find(isFastest)!
  await Promise.all(others.map((page) => page !== fastest && page?.close()))
  // The winner has already shown the sample. Ours shows it too, so that neither is charged in the
  // memory figure for its first use.
  await runInOurs(ours, sample)

  const before = { ours: await readMemory(ours), fastest: await readMemory(fastest) }
  const times: { ours: number[]; fastest: number[] } = { ours: [], fastest: [] }
  for (let round = 0; round < rounds; round += 1) {
    // The two take turns, so that a machine that slows down over time affects both.
    times.ours.push(await runInOurs(ours, all))
    times.fastest.push(await runInOther(fastest, all))
  }
  // Measured over all three runs together. Memory that grew with the output would add up here.
  const grown = { ours: (await readMemory(ours)) - before.ours, fastest: (await readMemory(fastest)) - before.fastest }
  await Promise.all([ours.close(), fastest.close()])
  // The pages are in the order of [true, false] above, so the first is the one with WebGL.
  const against = `@xterm/xterm with ${fastest === others[0] ? 'WebGL' : 'DOM'}`
  return [
    {
      name: 'Terminal, 100 MB of output shown',
      value: median(times.ours),
      baseline: median(times.fastest),
      unit: 'ms',
      against,
      aim: 'no longer',
    },
    { name: 'Terminal, memory that this adds', value: grown.ours, baseline: grown.fastest, unit: 'MB', against, aim: 'under 1' },
  ]
}

// ---- ours

async function openOurs(browser: Browser, address: string): Promise<Page> {
  const page = await browser.newPage({ baseURL: address, viewport: { width: 1440, height: 900 } })
  await openWindow(page)
  await openTerminal(page)
  return page
}

export async function openTerminal(page: Page): Promise<void> {
  await page.keyboard.press('ControlOrMeta+j')
  // Attached is enough: an input that only takes keys needn't be visible.
  await page.getByRole('textbox', { name: 'Terminal input' }).waitFor({ state: 'attached' })
  await page.waitForTimeout(2000)
}

async function readGrid(page: Page): Promise<{ cols: number; rows: number }> {
  const file = join(benchProject, 'grid.txt')
  await page.keyboard.type(`stty size > ${file}\n`)
  await page.waitForTimeout(1000)
  // stty prints rows first: '40 120' gives 40 rows and 120 columns. The newline at the end doesn't
  // disturb Number. The usual 24 by 80 stand in only for a number that is absent.
  const [rows = 24, cols = 80] = (await readFile(file, 'utf8')).split(' ').map(Number)
  return { cols, rows }
}

/**
 * Shared by both terminals and counted up for each run, so that an end mark left on the screen
 * can't finish a later run.
 */
let runs = 0

/** The shell makes the words of it that mark the end, so that the command itself doesn't have them. */
function nextRun(file: string): { command: string; end: string } {
  runs += 1
  // In run 7 the shell is given [end$((7))] and prints [end7].
  return { command: `cat ${file}; echo "[end$((${runs}))]"`, end: `[end${runs}]` }
}

async function runInOurs(page: Page, file: string): Promise<number> {
  const { command, end } = nextRun(file)
  // Browsers hold back the drawing of pages in the background, which would stretch the time.
  await page.bringToFront()
  await page.getByRole('textbox', { name: 'Terminal input' }).focus()
  // Typed without Enter, so that neither the typing nor the setup below is part of the time.
  await page.keyboard.type(command)
  // In an object, since a promise alone would be waited for before the key is pressed.
  const drawing = await page.evaluateHandle(
    (wanted) => ({
      time: new Promise<number>((resolve) => {
        // Watches the canvas itself, so the end counts when it is drawn and not when it arrives.
        // This needs a terminal that draws its text with fillText, in pieces of which one begins
        // with the mark.
        const { prototype } = CanvasRenderingContext2D
        const { fillText } = prototype
        let pressedAt = 0
        // The event's own time is on the clock of performance.now, so the time starts at the key
        // and not when a handler gets to run.
        addEventListener('keydown', ({ timeStamp }) => (pressedAt = timeStamp), { capture: true, once: true })
        prototype.fillText = function (text, ...place) {
          fillText.call(this, text, ...place)
          if (!text.startsWith(wanted)) return
          prototype.fillText = fillText
          // Waits until the task that is drawing has finished, so that the rest of it is counted.
          setTimeout(() => resolve(performance.now() - pressedAt))
        }
      }),
    }),
    end,
  )
  await page.keyboard.press('Enter')
  // Evaluating returns the promise inside the object, and this is what waits for the end.
  return drawing.evaluate(({ time }) => time)
}

// ---- the other

/** Null where this way of drawing doesn't work. */
async function openOther(browser: Browser, address: string, grid: { cols: number; rows: number }, isFast: boolean): Promise<Page | null> {
  // The server's policy for its pages could refuse the style and the script that are added below.
  const page = await browser.newPage({ baseURL: address, viewport: { width: 1440, height: 900 }, bypassCSP: true })
  // Gives the page the server's origin, which it keeps when its content is replaced. The terminal
  // can then reach the server as ours does.
  await page.goto('/health')
  await page.setContent('<!doctype html>')
  await page.addStyleTag({ path: createRequire(import.meta.url).resolve('@xterm/xterm/css/xterm.css') })
  await page.addScriptTag({ path: await packOther(), type: 'module' })
  await page.waitForFunction('window.other')
  // The padding gives both ids the same length: 'true' gets 12 zeros before it and 'false' gets
  // 11.
  const request = { id: `other${String(isFast).padStart(16, '0')}`, cwd: benchProject, ...grid }
  try {
    await page.evaluate(([start, fast, size]) => other.open(start, fast, size), [request, isFast, font] as const)
    return page
  } catch {
    await page.close()
    return null
  }
}

async function packOther(): Promise<string> {
  const outDir = join(benchProject, 'other-terminal')
  const entry = fileURLToPath(new URL('other-terminal-page.ts', import.meta.url))
  // Without the project's own configuration, so that its plugins and settings don't change what is
  // measured.
  await build({
    configFile: false,
    logLevel: 'error',
    build: { outDir, target: 'es2023', lib: { entry, formats: ['es'], fileName: 'page' } },
  })
  return join(outDir, 'page.js')
}

async function runInOther(page: Page, file: string): Promise<number> {
  const { command, end } = nextRun(file)
  await page.bringToFront()
  return page.evaluate(([typed, wanted]) => other.run(typed, wanted), [command, end] as const)
}

/** In MB, with the buffers in which terminals keep their lines. */
async function readMemory(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page)
  // Garbage is collected first, since 100 MB of output leave much that is merely waiting for it.
  await devtools.send('HeapProfiler.collectGarbage')
  // Array buffers lie outside the JavaScript heap, so usedSize alone would miss them.
  const { usedSize, backingStorageSize } = await devtools.send('Runtime.getHeapUsage')
  await devtools.detach()
  return (usedSize + backingStorageSize) / megabyte
}

// ---- what is shown

const words = 'the quick build of module resolved from cache in warning error value undefined returns promise'.split(' ')

/** Half of it plain lines, and coloured, very long and foreign ones. */
function writeOutput(length: number): string {
  const lines: string[] = []
  for (let index = 0, written = 0; written < length; index += 1) {
    const line = writeLine(index)
    lines.push(line)
    // Counts bytes, with one for the newline, because foreign letters take more than one. The last
    // line may go past the wanted length.
    written += Buffer.byteLength(line) + 1
  }
  return `${lines.join('\n')}\n`
}

function writeLine(index: number): string {
  const say = (count: number) => Array.from({ length: count }, (_, word) => words[(index * 7 + word * 3) % words.length]).join(' ')
  // Of ten lines, 0 to 4 are plain, 5 to 7 coloured, 8 has 60 words and wraps, and 9 has accents,
  // wide characters and symbols.
  const kind = index % 10
  if (kind < 5) return `${index} ${say(9)}`
  if (kind < 8)
    return `\x1b[32m✓\x1b[0m \x1b[1msrc/module-${index}.ts\x1b[0m \x1b[38;5;${index % 256}m${say(5)}\x1b[0m \x1b[2m(${index % 97} ms)\x1b[22m`
  return kind === 8 ? say(60) : `${index} größe 日本語のテキスト — ${say(4)} ✔ café`
}
