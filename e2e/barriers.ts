import AxeBuilder from '@axe-core/playwright'
import { expect, type Locator, type Page } from '@playwright/test'
import { isChromium } from './engine'

/** What is fading in has too little contrast until it is there. What moves with a scroll position, or below a page, never ends. */
async function finishMotion(): Promise<void> {
  const isEnding = ({ playState, effect, timeline }: Animation) =>
    playState === 'running' &&
    effect?.getTiming().iterations !== Infinity &&
    timeline === document.timeline &&
    (effect as KeyframeEffect).target?.checkVisibility()
  const ending = document.getAnimations().filter(isEnding)
  await Promise.allSettled(ending.map(({ finished }) => finished))
}

/**
 * What keeps somebody from using the page. `choose` names the parts and rules that count. `isUncovered`: nothing lies over any of
 * their texts, so that none may be left out when their contrast is judged.
 */
export async function findBarriers(page: Page, choose = (axe: AxeBuilder) => axe, isUncovered = false): Promise<string[]> {
  // What keeps people out is the same everywhere, and Firefox crashes when a test goes on after the check.
  if (!isChromium(page.context())) return []
  await page.evaluate(finishMotion)
  // Describing all that passes, and opening a further page to join the findings of foreign frames, take longer than the check.
  const isAlone = page.frames().length === 1
  // The script of the checker is half a megabyte, and a page that was examined before has it.
  const axeSource = isAlone && (await page.evaluate(() => 'axe' in window)) ? 'void 0' : undefined
  const axe = new AxeBuilder({ page, axeSource }).setLegacyMode(isAlone)
  axe.options({ resultTypes: isUncovered ? ['violations', 'incomplete'] : ['violations'] })
  // Scrollbars lie over all that scrolls, and the contrast of what is covered isn't judged.
  const withoutScrollbars = await page.addStyleTag({ content: '.overlay-scrollbar { display: none !important }' })
  const { violations, incomplete } = await choose(axe).analyze()
  await withoutScrollbars.evaluate((style: Element) => style.remove())
  const isCovered = ({ any }: (typeof incomplete)[number]['nodes'][number]) => any[0]?.data?.messageKey === 'bgOverlap'
  const unjudged = isUncovered ? incomplete.map(({ id, nodes }) => ({ id, nodes: nodes.filter(isCovered) })) : []
  return [...violations, ...unjudged].flatMap(({ id, nodes }) => {
    return nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`)
  })
}

export async function expectNoBarriers(part: Locator): Promise<void> {
  await part.evaluate((element) => element.setAttribute('data-examined', ''))
  const barriers = await findBarriers(part.page(), (axe) => axe.include('[data-examined]'))
  await part.evaluate((element) => element.removeAttribute('data-examined'))
  expect(barriers).toEqual([])
}

/**
 * As `findBarriers`, in the light and in the dark. From one to the other only colours change, so the second look is for those
 * alone. The page stays in the other scheme.
 */
export async function findBarriersInBothSchemes(page: Page, choose = (axe: AxeBuilder) => axe, isUncovered = false): Promise<string[]> {
  if (!isChromium(page.context())) return []
  const isDark = await page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)
  const barriers = await findBarriers(page, choose, isUncovered)
  await page.emulateMedia({ colorScheme: isDark ? 'light' : 'dark' })
  await expect(page.locator('html')).toHaveClass(isDark ? /\blight\b/ : /\bdark\b/)
  return [...barriers, ...(await findBarriers(page, (axe) => choose(axe).withRules('color-contrast'), isUncovered))]
}
