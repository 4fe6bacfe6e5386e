import { type Browser, chromium, type Page } from '@playwright/test'
import { connectAgent } from '../e2e/prompt'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { openProject } from './application'
import { describeKeys, notePresses, timeKeys } from './composer'
import { type Figure, median } from './figure'
import { benchProject, startBuiltServer } from './processes'
import { startStreaming } from './transcript'

const visits = 5
const presses = 150
/** Quick thumbs write 90 words a minute on glass. No multiple of a frame, so that the keys fall on every moment of one. */
const thumbPause = 131
/** So much slower than this machine is a phone. */
const slowdown = 4
const title = 'Phone at a quarter of the speed'

/** The application in a hand: until it is ready, and while somebody types as an answer streams. */
export async function figures(): Promise<Figure[]> {
  const server = await startBuiltServer()
  await fetch(`${server.address}/api/opencode/health?wait=30000`)
  await openProject(server.address)
  const agent = connectAgent(server.address, benchProject)
  const session = await agent.createSession({ title: 'In a hand', model: 'steady' })
  const address = `${server.address}/?session=${session}`
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args: withoutOwnPages })
  try {
    const page = await openPhone(browser, slowdown)
    const quickPage = await openPhone(browser, 1)
    const [slow, quick]: [number[], number[]] = [[], []]
    // The first visit fills the cache.
    for (let visit = 0; visit <= visits; visit += 1) {
      slow.push(await timeStart(page, address))
      quick.push(await timeStart(quickPage, address))
    }
    const ready = { value: median(slow.slice(1)), baseline: median(quick.slice(1)), unit: 'ms', against: 'at full speed', aim: 'at most 2,500 ms' }

    const field = await openPhone(browser, slowdown)
    await field.setContent('<textarea></textarea>')
    await field.getByRole('textbox').focus()
    const plainKeys = await timeKeys(field, presses, (text) => writeOnGlass(field, text))
    await startStreaming(agent, session)
    await page.getByRole('textbox', { name: 'Message', exact: true }).focus()
    return [{ name: `${title} until ready`, ...ready }, ...describeKeys(`${title}, key to paint`, await timeKeys(page, presses, (text) => writeOnGlass(page, text)), plainKeys)]
  } finally {
    await browser.close()
    await server.stop()
  }
}

async function openPhone(browser: Browser, rate: number): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  const page = await context.newPage()
  await (await context.newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate })
  await page.addInitScript(notePresses)
  await page.addInitScript(() => {
    addEventListener('morvalen:app-ready', () => Object.assign(window, { readyAt: performance.now() }))
  })
  return page
}

async function timeStart(page: Page, address: string): Promise<number> {
  await page.goto(address, { waitUntil: 'commit' })
  const ready = await page.waitForFunction(() => (window as { readyAt?: number }).readyAt)
  return (await ready.jsonValue()) ?? NaN
}

/** As keyboards on a screen do it: they name no key, and compose each word until it is done. */
async function writeOnGlass(page: Page, text: string): Promise<void> {
  const devtools = await page.context().newCDPSession(page)
  const key = { key: 'Unidentified', windowsVirtualKeyCode: 229 }
  let word = ''
  for (const letter of text) {
    word += letter
    // Together: nothing comes between a key and its letter.
    const pressed = devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key })
    const write = letter === ' '
      ? devtools.send('Input.insertText', { text: word })
      : devtools.send('Input.imeSetComposition', { text: word, selectionStart: word.length, selectionEnd: word.length })
    await Promise.all([pressed, write])
    await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
    if (letter === ' ') word = ''
    await page.waitForTimeout(thumbPause)
  }
}
