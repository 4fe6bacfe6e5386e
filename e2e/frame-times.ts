import type { Page } from '@playwright/test'

type TraceEvent = { name: string; ph: string; ts: number; dur?: number; tdur?: number; pid: number; tid: number }

/** What the browser does for any page that changes. */
const drawing = new Set(['UpdateLayoutTree', 'Layout', 'PrePaint', 'Paint', 'Layerize', 'Commit'])

/**
 * How long the page's own code kept the main thread for each frame it drew meanwhile, in ms: neither what the browser needs to
 * draw it, nor the time that the machine spent on something else.
 */
export async function timeFrames(page: Page, run: () => Promise<unknown>): Promise<number[]> {
  const events = await traceMainThread(page, run)
  const frames: number[] = []
  let busy = 0
  for (const event of events) {
    const time = (event.tdur ?? 0) / 1000
    if (event.name === 'RunTask') busy += time
    if (drawing.has(event.name)) busy -= time
    if (event.name !== 'Commit') continue
    frames.push(Math.max(0, busy))
    busy = 0
  }
  return frames
}

/** What the page did meanwhile. `tdur` is processor time, in microseconds. */
export async function traceMainThread(page: Page, run: () => Promise<unknown>, categories: string[] = []): Promise<TraceEvent[]> {
  const browser = page.context().browser()
  if (!browser) throw new Error('The page has no browser of its own')
  await browser.startTracing(page, { categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline', ...categories] })
  await run()
  return eventsOfMainThread((JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] }).traceEvents)
}

/** The page's main thread is the one that draws most. */
function eventsOfMainThread(events: TraceEvent[]): TraceEvent[] {
  const frames = new Map<string, number>()
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid} ${tid}`
  for (const event of events) {
    if (event.name === 'Commit') frames.set(threadOf(event), (frames.get(threadOf(event)) ?? 0) + 1)
  }
  const [main] = [...frames].sort(([, one], [, other]) => other - one)[0] ?? []
  const isOfInterest = ({ ph, name }: TraceEvent) => ph === 'X' || name === 'TimeStamp'
  return events.filter((event) => isOfInterest(event) && threadOf(event) === main).sort((one, other) => one.ts - other.ts)
}
