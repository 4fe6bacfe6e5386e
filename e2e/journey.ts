import { expect, test, type Locator, type Page } from '@playwright/test'
import { chatOf } from './composer'

/** Goes to a control with the keys that the page offers for that. */
export async function reach(page: Page, control: Locator, key = 'Tab'): Promise<void> {
  await expect(control).toBeVisible()
  await expect(async () => {
    // In the composer Tab changes the agent, unless it follows Escape.
    if (await chatOf(page).field.and(page.locator(':focus')).count()) await page.keyboard.press('Escape')
    if (!(await isFocused(control))) await page.keyboard.press(key)
    expect(await isFocused(control)).toBe(true)
  }).toPass({ intervals: [0], timeout: 30_000 })
}

function isFocused(control: Locator): Promise<boolean> {
  return control.evaluate((element) => element === (element.getRootNode() as Document | ShadowRoot).activeElement)
}

export async function reachAndPress(page: Page, control: Locator, key?: string): Promise<void> {
  await reach(page, control, key)
  await page.keyboard.press('Enter')
}

/** The steps of a long test. With PICTURES=1 each leaves a picture in test-results/. */
export function stepsOf(page: Page, outputDir: string) {
  return async (title: string, work: () => Promise<void>) => {
    await test.step(title, work)
    if (!process.env.PICTURES) return
    // What fades in or arrives a moment later belongs in the picture.
    await page.waitForTimeout(1_000)
    await page.screenshot({ path: `${outputDir}/${title}.png` })
  }
}
