import type { CDPSession, Locator, Page } from '@playwright/test'

type Frame = {
  name: string
  ph: 'b' | 'e'
  ts: number
  pid: number
  id2: { local: string }
  args: { frame_reporter?: { state: string; scroll_state: string } }
}
const frameTime = 1000 / 60
/** In pixels a second, as quickly as a hand turns a wheel to get somewhere: three to four screens. */
const speed = 3_000

export type Scrolling = {
  /** Frames in which the screen stood still, though the wheel was turned. */
  stood: number
  /** Frames that showed white where lines belong. */
  white: number
  /** Processor time of the page's main thread for each second, in ms. */
  work: number
}

type Turning = {
  /** A selector of what has to be everywhere. */
  filled: string
  /** In milliseconds. */
  time: number
  isBack?: boolean
}

/**
 * Turns the mouse wheel over an area, and counts what somebody sees. The browser scrolls beside the page's own work: a page that is
 * late loses no frame by that, unless the lines are missing that come into view.
 */
export async function scrollArea(
  page: Page,
  devTools: CDPSession,
  area: Locator,
  { filled, time, isBack = false }: Turning,
): Promise<Scrolling> {
  const { x, y, width, height } = (await area.boundingBox())!
  await devTools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const readWork = async () =>
    (await devTools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value * 1_000
  const white = await area.evaluateHandle(countWhite, filled)
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline.frame'] })
  const before = await readWork()
  await devTools.send('Input.synthesizeScrollGesture', {
    x: x + width / 2,
    y: y + height / 2,
    yDistance: ((isBack ? speed : -speed) * time) / 1_000,
    speed,
    gestureSourceType: 'mouse',
    preventFling: true,
  })
  const work = ((await readWork()) - before) / (time / 1_000)
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: Frame[] }
  const stood = Math.max(0, Math.round(time / frameTime) - countShown(traceEvents))
  return { stood, white: await white.evaluate((counting) => counting.end()), work }
}

/** A frame is reported when it is begun, and again when it reaches the screen: then once for each thread that drew in it. */
function countShown(events: Frame[]): number {
  const isScrolling = new Map<string, boolean>()
  const shown = new Set<number>()
  const reports = events.filter(({ name }) => name === 'PipelineReporter').sort((one, other) => one.ts - other.ts)
  for (const {
    ph,
    ts,
    pid,
    id2,
    args: { frame_reporter: report },
  } of reports) {
    const frame = `${pid} ${id2.local}`
    if (ph === 'b')
      isScrolling.set(frame, report !== undefined && report.scroll_state !== 'SCROLL_NONE' && report.state.startsWith('STATE_PRESENTED'))
    else if (isScrolling.get(frame)) shown.add(ts)
  }
  return shown.size
}

/** Looks whenever the page learns how far it was scrolled, before it draws anything for that. */
function countWhite(area: Element, filled: string) {
  const isFilled = (x: number, y: number) => {
    const element = document.elementFromPoint(x, y)
    const inner = element?.shadowRoot?.elementFromPoint(x, y) ?? element
    return inner?.closest(filled) != null
  }
  const { left, right, top, bottom } = area.getBoundingClientRect()
  let white = 0
  let last = performance.now()
  const look = () => {
    const now = performance.now()
    const isWhite = [top + 60, (top + bottom) / 2, bottom - 10].some((y) => !isFilled((left + right) / 2, y))
    if (isWhite) white += Math.max(1, Math.round((now - last) / (1000 / 60)))
    last = now
  }
  window.addEventListener('scroll', look, { capture: true, passive: true })
  return {
    end() {
      window.removeEventListener('scroll', look, { capture: true })
      return white
    },
  }
}
