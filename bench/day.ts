import { type CDPSession, chromium, type Page } from '@playwright/test'
import { chatOf } from '../e2e/composer'
import { importLongSession } from '../e2e/long-session'
import { startWorkspace } from '../e2e/workspace'
import { findChromium } from '../scripts/chromium.mjs'
import type { Figure } from './figure'

const minutes = Number(process.env.MINUTES || 20)
const megabyte = 2 ** 20
const scripts = ['edit', 'markdown', 'read', 'output', 'subagents']

/** Works in one window without a pause. What the window holds at the end should be what it held after the first minute. */
export async function figures(): Promise<Figure[]> {
  const workspace = await startWorkspace()
  const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
  try {
    const { agent } = workspace
    await workspace.saveSettings({ defaultModel: 'demonstration/instant' })
    await importLongSession(agent, 600, 'The long one')
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    await page.addInitScript({ content: countTimers })
    await page.goto(workspace.address)
    const chat = chatOf(page)
    const row = (title: string) => page.locator('[data-session-row-main]').filter({ hasText: title })

    let rounds = 0
    const workUntil = async (end: number) => {
      // Whole sets of scripts, so that both counts are taken at the same place.
      for (; Date.now() < end || rounds % scripts.length !== 0; rounds += 1) {
        const sessionID = await agent.createSession({ title: `Round ${rounds}` })
        await row(`Round ${rounds}`).click()
        await page.waitForURL(new RegExp(sessionID))
        await chat.ready()
        await chat.send(`/show ${scripts[rounds % scripts.length]} `)
        await page.locator('[data-message-id]').first().waitFor()
        await agent.idle(sessionID)
        await page.keyboard.press('ControlOrMeta+p')
        await page.getByRole('dialog').waitFor()
        await page.keyboard.press('Escape')
        await row('The long one').click()
        await page.mouse.move(800, 400)
        for (let turn = 0; turn < 5; turn += 1) await page.mouse.wheel(0, -1500)
        await row(`Round ${rounds}`).click()
        await page.keyboard.press('Alt+w')
        await agent.client.session.remove({ sessionID })
        await row(`Round ${rounds}`).waitFor({ state: 'hidden' })
      }
      await row('The long one').click()
      return readHoldings(page)
    }

    const start = Date.now()
    const first = await workUntil(start + 60_000)
    const last = await workUntil(start + minutes * 60_000)
    return (Object.keys(first) as (keyof typeof first)[]).map((name) => ({
      name: `After ${minutes} minutes of work (${rounds} sessions): ${name}`,
      value: last[name],
      baseline: first[name],
      unit: name.startsWith('memory') ? 'MB' : '',
      against: 'after the first minute',
      aim: name === 'memory, compiled code' ? undefined : 'the same',
    }))
  } finally {
    await browser.close()
    await workspace.stop()
  }
}

async function readHoldings(page: Page) {
  // Toasts, fades and late saves end first.
  await page.waitForTimeout(6_000)
  const devtools = await page.context().newCDPSession(page)
  for (let pass = 0; pass < 3; pass += 1) await devtools.send('HeapProfiler.collectGarbage')
  const { usedSize } = await devtools.send('Runtime.getHeapUsage')
  const { nodes, jsEventListeners } = await devtools.send('Memory.getDOMCounters')
  const timers = await page.evaluate<number>('runningTimers.size')
  const { code, data } = await splitHeap(devtools)
  await devtools.detach()
  return {
    memory: usedSize / megabyte,
    'memory, compiled code': code / megabyte,
    'memory, data': data / megabyte,
    nodes,
    listeners: jsEventListeners,
    timers,
  }
}

type HeapSnapshot = { snapshot: { meta: { node_fields: string[]; node_types: [string[]] } }; nodes: number[] }

/**
 * In bytes. The engine compiles a function anew, and larger, when it has run often enough, so its code grows for a long time
 * whatever the page does. The data are all objects, texts and closures; what the browser holds for itself is in neither.
 */
async function splitHeap(devtools: CDPSession): Promise<{ code: number; data: number }> {
  const chunks: string[] = []
  devtools.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => chunks.push(chunk))
  await devtools.send('HeapProfiler.takeHeapSnapshot')
  const { snapshot: { meta }, nodes } = JSON.parse(chunks.join('')) as HeapSnapshot
  const [typeAt, sizeAt] = [meta.node_fields.indexOf('type'), meta.node_fields.indexOf('self_size')]
  const sizes = { code: 0, data: 0 }
  for (let node = 0; node < nodes.length; node += meta.node_fields.length) {
    const type = meta.node_types[0][nodes[node + typeAt]!]
    if (type !== 'native') sizes[type === 'code' ? 'code' : 'data'] += nodes[node + sizeAt]!
  }
  return sizes
}

const countTimers = `{
  const running = (window.runningTimers = new Set())
  for (const kind of ['Timeout', 'Interval']) {
    const [set, clear] = [window['set' + kind], window['clear' + kind]]
    window['set' + kind] = (work, ...rest) => {
      const id = set((...given) => (kind === 'Timeout' && running.delete(id), work(...given)), ...rest)
      running.add(id)
      return id
    }
    window['clear' + kind] = (id) => (running.delete(id), clear(id))
  }
}`
