import type { Page } from '@playwright/test'
import { openDevtools } from './engine'

type Point = { x: number; y: number }

/**
 * Moves a finger over the screen, and lets it rest before it leaves: after a quick one browsers take the next tap for the hand that
 * stops the page. Playwright itself only taps.
 */
export async function swipe(page: Page, from: Point, way: Partial<Point>, beforeRelease = async () => {}): Promise<void> {
  const session = await openDevtools(page)
  let timestamp = Date.now() / 1000 - 2
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', share: number) => {
    timestamp += type === 'touchEnd' ? 1 : 0.05
    const point = { x: from.x + (way.x ?? 0) * share, y: from.y + (way.y ?? 0) * share }
    return session.send('Input.dispatchTouchEvent', { type, timestamp, touchPoints: type === 'touchEnd' ? [] : [point] })
  }
  await touch('touchStart', 0)
  for (let step = 1; step <= 8; step += 1) await touch('touchMove', step / 8)
  await beforeRelease()
  await touch('touchEnd', 1)
  await session.detach()
}
