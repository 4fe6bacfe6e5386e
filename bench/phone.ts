import { type Browser, chromium, type Page } from '@playwright/test'
import { importLongSession } from '../e2e/long-session'
import { type Agent, connectAgent } from '../e2e/prompt'
import { findChromium, withoutOwnPages } from '../scripts/chromium.mjs'
import { openProject } from './application'
import { describeKeys, notePresses, timeKeys } from './composer'
import { type Figure, median } from './figure'
import { benchProject, startBuiltServer } from './processes'
import { scrollArea } from './shown-frames'
import { allowNamedFunctions, startStreaming } from './transcript'

const visits = 5
const presses = 150
/** Quick thumbs write 90 words a minute on glass. No multiple of a frame, so that the keys fall on every moment of one. */
const thumbPause = 131
/** So much slower than this machine is a phone. */
const slowdown = 4
/** In milliseconds. */
const scrollingTime = 1_200
const hand = { width: 390, height: 844 }
/** What the keyboard of the screen leaves of it. */
const aboveKeyboard = { width: 390, height: 508 }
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
    const ready = {
      value: median(slow.slice(1)),
      baseline: median(quick.slice(1)),
      unit: 'ms',
      against: 'at full speed',
      aim: 'at most 2,500 ms',
    }

    const field = await openPhone(browser, slowdown)
    await field.setContent('<textarea></textarea>')
    await field.getByRole('textbox').focus()
    const plainKeys = await timeKeys(field, presses, (text) => writeOnGlass(field, text))
    await startStreaming(agent, session)
    await page.getByRole('textbox', { name: 'Message', exact: true }).focus()
    await page.setViewportSize(aboveKeyboard)
    const keys = await timeKeys(page, presses, (text) => writeOnGlass(page, text))
    await page.setViewportSize(hand)
    return [
      { name: `${title} until ready`, ...ready },
      ...describeKeys(`${title}, key to paint`, keys, plainKeys),
      ...(await scrollBack(page, server.address, agent)),
    ]
  } finally {
    await browser.close()
    await server.stop()
  }
}

/** Back through a long session while its answer is written. */
async function scrollBack(page: Page, address: string, agent: Agent): Promise<Figure[]> {
  const session = await importLongSession(agent, 500, 'Long')
  await page.goto(`${address}/?session=${session}`)
  await startStreaming(agent, session)
  await page.getByText('The bread of the day').first().waitFor()
  // By then all has been loaded that comes after the start.
  await page.waitForTimeout(10_000)
  const area = page.getByRole('region', { name: 'Conversation' })
  const { stood, white } = await scrollArea(page, await page.context().newCDPSession(page), area, {
    time: scrollingTime,
    filled: '[data-turn-id], .mv-chat-dock',
    isBack: true,
  })
  const none = { unit: 'frames', baseline: 0, against: 'none' }
  return [
    { name: `${title}, scrolling back while an answer streams: frames that stood still in 1.2 s`, value: stood, ...none },
    { name: 'The same: frames with white where messages belong', value: white, ...none },
  ]
}

async function openPhone(browser: Browser, rate: number): Promise<Page> {
  const context = await browser.newContext({ viewport: hand, hasTouch: true, isMobile: true })
  const page = await context.newPage()
  await (await context.newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate })
  await allowNamedFunctions(page)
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
    const write =
      letter === ' '
        ? devtools.send('Input.insertText', { text: word })
        : devtools.send('Input.imeSetComposition', { text: word, selectionStart: word.length, selectionEnd: word.length })
    await Promise.all([pressed, write])
    await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
    if (letter === ' ') word = ''
    await page.waitForTimeout(thumbPause)
  }
}
