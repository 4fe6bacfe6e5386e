import { join } from 'node:path'
import { chromium, type Page } from '@playwright/test'
import { serveGallery } from '../e2e/gallery'
import { buildGallery } from '../e2e/gallery-build'
import { findChromium } from '../scripts/chromium.mjs'
import type { Figure } from './figure'
import { median } from './figure'
import { benchProject } from './processes'

const rounds = 15

/** A page of the widget gallery, the name of a button there, what it opens, and the text that comes last in it. */
type Popup = { name: string; page: string; opener: string; selector: string; lastText: string }

const popups: Popup[] = [
  {
    name: 'Menu of 500 items, key press to paint',
    page: 'menus',
    opener: 'Branch',
    selector: '[data-slot="dropdown-menu-content"]',
    lastText: 'feature/500',
  },
  {
    name: 'Dialog, key press to paint',
    page: 'dialogs',
    opener: 'Rename session',
    selector: '[data-slot="dialog-content"]',
    lastText: 'Suggest a name',
  },
]

/** What opens above the page, beside a page where the same markup lies ready and is only put in. */
export async function figures(): Promise<Figure[]> {
  const folder = join(benchProject, 'gallery')
  await buildGallery(folder)
  // Frames come as soon as they are ready, so that a figure is not rounded up to the screen's next one.
  const args = ['--disable-frame-rate-limit', '--disable-gpu-vsync']
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args })
  const context = await browser.newContext({ reducedMotion: 'reduce' })
  const [ours, alone] = [await context.newPage(), await context.newPage()]
  await Promise.all([ours, alone].map((page) => serveGallery(page, folder)))
  const measured: Figure[] = []
  for (const popup of popups) {
    await ours.goto(`http://gallery.localhost/gallery.html?page=${popup.page}`)
    await showMarkupAlone(alone, await readMarkup(ours, popup))
    const times: [ours: number, alone: number][] = []
    // Taken in turns, so that both have the same share of whatever else the machine does.
    for (let round = 0; round < rounds; round++) times.push([await timeOpening(ours, popup), await timeOpening(alone, popup)])
    const [value, baseline] = [median(times.map(([time]) => time)), median(times.map(([, time]) => time))]
    measured.push({ name: popup.name, value, baseline, unit: 'ms', against: 'markup alone' })
  }
  await browser.close()
  return measured
}

async function timeOpening(page: Page, { opener, selector }: Popup): Promise<number> {
  await page.bringToFront()
  await page.getByRole('button', { name: opener, exact: true }).focus()
  const timing = await page.evaluateHandle(timeNextKeyPress, selector)
  await page.keyboard.press('Enter')
  const time = await timing.evaluate((running) => running.time)
  await page.keyboard.press('Escape')
  await page.locator(selector).waitFor({ state: 'detached' })
  return time
}

/** Runs in the page: the time from the next key press until a frame with the popup has been drawn. */
function timeNextKeyPress(selector: string): { time: Promise<number> } {
  const keyPress = new Promise<KeyboardEvent>((resolve) => addEventListener('keydown', resolve, { capture: true, once: true }))
  const time = keyPress.then(async ({ timeStamp }) => {
    let popup: Element | null
    do {
      await new Promise(requestAnimationFrame)
      popup = document.querySelector(selector)
    } while (!popup || getComputedStyle(popup).opacity !== '1')
    // What is sent in a frame arrives after it.
    const { port1, port2 } = new MessageChannel()
    await new Promise((resolve) => {
      port1.onmessage = resolve
      port2.postMessage(null)
    })
    return performance.now() - timeStamp
  })
  return { time }
}

type Markup = { closedPage: string; popup: string }

async function readMarkup(page: Page, { opener, selector, lastText }: Popup): Promise<Markup> {
  const button = page.getByRole('button', { name: opener, exact: true })
  await button.waitFor()
  const closedPage = (await page.content()).replace(/<script.*?<\/script>/gs, '')
  await button.press('Enter')
  await page.getByText(lastText, { exact: true }).waitFor({ state: 'attached' })
  const popup = await page.locator('[data-base-ui-portal]', { has: page.locator(selector) }).evaluate((element) => element.outerHTML)
  await page.keyboard.press('Escape')
  await page.locator(selector).waitFor({ state: 'detached' })
  return { closedPage, popup }
}

/** The page as it looks, without our code: a few lines put the finished popup in and take it out. */
async function showMarkupAlone(page: Page, { closedPage, popup }: Markup): Promise<void> {
  const script = `<template>${popup}</template><script>
    const { content } = document.querySelector('template')
    let popup
    addEventListener('click', () => (popup = document.body.appendChild(content.firstElementChild.cloneNode(true))))
    addEventListener('keydown', ({ key }) => key === 'Escape' && popup.remove())
  </script>`
  const address = 'http://gallery.localhost/markup-alone.html'
  await page.unroute(address)
  await page.route(address, (route) => route.fulfill({ contentType: 'text/html', body: closedPage + script }))
  await page.goto(address)
}
