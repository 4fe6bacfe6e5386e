import { chromium, type Page } from '@playwright/test'
import { openWindow } from '../e2e/workspace'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { openProject } from './application'
import { timePlainKeys } from './composer'
import { type Figure, median } from './figure'
import { benchProject, startBuiltServer, usageOf } from './processes'

const presses = 60
const busyTerminals = 10
const seconds = 8

/** Like a watcher of tests or a server with much to tell: a hundred lines a second. */
const busyCommand = String.raw`node -e 'setInterval(() => { for (let i = 0; i < 5; i++) console.log("\x1b[32mline\x1b[0m with some words") }, 50)'`

/** A key in a shell, to its echo on the screen, and what terminals cost that nobody looks at. */
export async function figures(): Promise<Figure[]> {
  const server = await startBuiltServer()
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  await openProject(server.address)
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const plain = await timePlainKeys(browser)
    const page = await browser.newPage({ baseURL: server.address, viewport: { width: 1440, height: 900 } })
    await openWindow(page)
    const echo = await timeEcho(page)
    await page.close()

    const atRest = await measureShare(server.pid)
    await Promise.all(Array.from({ length: busyTerminals }, (_, index) => startBusy(server.address, index)))
    const busy = await measureShare(server.pid)
    const aim = 'under 5'
    return [
      { name: 'Terminal, key to echo painted', value: median(echo), baseline: median(plain), unit: 'ms', against: 'plain text field', aim: 'a frame more' },
      { name: 'Ten busy terminals that nobody sees: server', value: busy, baseline: atRest, unit: '% core', against: 'at rest', aim },
    ]
  } finally {
    await browser.close()
    await server.stop()
  }
}

async function timeEcho(page: Page): Promise<number[]> {
  await page.keyboard.press('ControlOrMeta+j')
  await page.getByRole('textbox', { name: 'Terminal input' }).waitFor({ state: 'attached' })
  await page.keyboard.type('cat\n')
  await page.waitForTimeout(2000)
  const times = await page.evaluateHandle(() => {
    const measured: number[] = []
    let pressedAt: number | null = null
    addEventListener('keydown', ({ timeStamp }) => (pressedAt = timeStamp), { capture: true })
    const { prototype } = CanvasRenderingContext2D
    const { fillText } = prototype
    prototype.fillText = function (text, ...place) {
      // The line grows by a letter with each key.
      if (pressedAt !== null && text.trimEnd().endsWith('x')) {
        const start = pressedAt
        pressedAt = null
        setTimeout(() => measured.push(performance.now() - start))
      }
      fillText.call(this, text, ...place)
    }
    return measured
  })
  await page.keyboard.type('x'.repeat(presses), { delay: 97 })
  return times.jsonValue()
}

async function startBusy(address: string, index: number): Promise<void> {
  const id = `busy${String(index).padStart(16, '0')}`
  const body = JSON.stringify({ id, cwd: benchProject, cols: 80, rows: 24, action: { id, name: id, command: busyCommand } })
  const answer = await fetch(`${address}/api/terminal`, { method: 'POST', headers: { 'content-type': 'application/json' }, body })
  if (!answer.ok) throw new Error(`The terminal could not be started: ${await answer.text()}`)
}

/** Of one core, in percent. */
async function measureShare(pid: number): Promise<number> {
  // What has just been started still settles.
  await new Promise((resolve) => setTimeout(resolve, 3000))
  const before = await usageOf(pid)
  await new Promise((resolve) => setTimeout(resolve, seconds * 1000))
  return ((await usageOf(pid)).processor - before.processor) / (seconds * 10)
}
