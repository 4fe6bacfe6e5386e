/*
 * Types Markdown into a gallery page and checks the Mermaid diagrams drawn from it. Most
 * measurements come from the `viewBox`, the part of the drawing that is shown: a smaller one means
 * a closer view, and a shifted one means a moved diagram. Comparing it with the size on the screen
 * tells whether a diagram is fitted, zoomed or dragged. Other tests feed in text that is
 * incomplete, too large or full of markup, where the text must stay readable and nothing foreign
 * may load or run. A first drawing gets a long timeout, as the library loads with it.
 */
import type { Locator, Page } from '@playwright/test'
import { openDevtools } from './engine'
import { expect, test } from './gallery'

/** What draws them is big and loads with the first one. */
const firstUse = { timeout: 30_000 }

/**
 * `fill` replaces the whole text, so a second call edits the document instead of adding to it. The
 * result may not be drawn yet, and callers wait for what they need.
 */
async function showText(page: Page, text: string): Promise<Locator> {
  await page.getByLabel('Markdown', { exact: true }).fill(text)
  return page.getByRole('group', { name: 'Rendered' })
}

const fence = (source: string) => `\`\`\`mermaid\n${source}\n\`\`\``
const drawing = '[data-markdown="mermaid"] svg'

type Box = { x: number; y: number; width: number; height: number }

/**
 * Without a `viewBox` the empty string still yields one part, so `x` becomes 0 while the other
 * three fall back to `NaN`. Comparisons of the size then fail instead of passing by chance.
 */
async function boxOf(diagram: Locator): Promise<Box> {
  const [x = NaN, y = NaN, width = NaN, height = NaN] = ((await diagram.getAttribute('viewBox')) ?? '').split(' ').map(Number)
  return { x, y, width, height }
}

test('a diagram shows whole, can be zoomed and moved, and shows whole again in another window', async ({ page, openGallery }) => {
  test.slow()
  await openGallery({ page: 'markdown-text' })
  const rendered = await showText(page, fence('flowchart LR\n  A[Upload] --> B[Storage]'))
  const diagram = rendered.locator(drawing)
  await expect(diagram).toBeVisible(firstUse)
  // Fitted: it fills its place instead of having a size of its own.
  await expect(diagram).not.toHaveAttribute('width')
  const fitted = await boxOf(diagram)
  const place = await diagram.boundingBox()
  // Equal proportions mean that no strip is left empty. The precision of 1 allows a difference
  // below 0.05, which covers rounding.
  expect(fitted.width / fitted.height).toBeCloseTo((place?.width ?? 0) / (place?.height ?? 0), 1)

  await diagram.hover()
  await page.getByRole('button', { name: 'Zoom in' }).click()
  const zoomed = await boxOf(diagram)
  // One step divides the visible size by 1.25 and keeps the centre. A box from 0 with a width of
  // 400 becomes 320 wide and starts at 40, so its middle stays at 200.
  expect(zoomed.width).toBeCloseTo(fitted.width / 1.25, 2)
  expect(zoomed.x + zoomed.width / 2).toBeCloseTo(fitted.x + fitted.width / 2, 2)

  // As on a phone whose bars hide: the diagram's place stays as large as it was.
  await page.evaluate(() => window.dispatchEvent(new Event('resize')))
  // Waits for two frames, so that work the resize has put off to the next frame is done before the
  // box is compared.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  expect(await boxOf(diagram)).toEqual(zoomed)

  const [x, y] = [(place?.x ?? 0) + 100, (place?.y ?? 0) + 60]
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x + 50, y, { steps: 3 })
  await page.mouse.up()
  const moved = await boxOf(diagram)
  // Dragging to the right shows what lies further left, so `x` falls. Pixels become drawing units
  // through the ratio of the widths: on a place 800 wide showing 400 units, 50 pixels are 25
  // units.
  expect(moved.x).toBeCloseTo(zoomed.x - (50 / (place?.width ?? 0)) * zoomed.width, 2)
  expect(moved.width).toBe(zoomed.width)
  // The end of a drag is no click.
  await expect(page.getByRole('status')).toHaveText('')
  await expect(rendered.locator('[data-mermaid-suppress-click]')).toHaveCount(0)
  // A real click at the same spot must still open the large view. This shows that the suppression
  // after the drag has ended with it.
  await page.mouse.click(x, y)
  await expect(page.getByRole('status')).toHaveText('Large: Diagram 1')

  // A plain wheel belongs to scrolling and must leave the zoom alone. Only with Control does the
  // same turn zoom.
  await page.mouse.wheel(0, -100)
  expect((await boxOf(diagram)).width).toBe(moved.width)
  await page.keyboard.down('Control')
  await page.mouse.wheel(0, -100)
  await page.keyboard.up('Control')
  // The factor grows with the distance turned: 100 units give 1.0015 to the power of 100, about
  // 1.16. It is polled because the wheel event is handled after the call returns.
  await expect.poll(async () => moved.width / (await boxOf(diagram)).width).toBeCloseTo(1.0015 ** 100, 2)

  await page.setViewportSize({ width: 500, height: 700 })
  // Pixels on the screen per unit of the drawing. In the narrow window it has to come to 1, so the
  // earlier zoom is gone and the diagram has its natural scale.
  const scaleOf = async () => ((await diagram.boundingBox())?.width ?? 0) / (await boxOf(diagram)).width
  await expect.poll(scaleOf).toBeCloseTo(1, 2)
})

test('a diagram keeps its zoom while the text around it changes, and another one starts anew', async ({ page, openGallery }) => {
  test.slow()
  await openGallery({ page: 'markdown-text' })
  // Every line of the fence is indented by two spaces, which keeps the diagram inside the first
  // list item. Without that, Markdown would end the item before it.
  const item = (source: string) => `- First\n\n  ${fence(source).replaceAll('\n', '\n  ')}\n`
  const rendered = await showText(page, item('graph TD\n  A --> B'))
  const diagram = rendered.locator(drawing)
  await expect(diagram).toBeVisible(firstUse)
  await expect(diagram).not.toHaveAttribute('width')
  const fitted = await boxOf(diagram)
  await diagram.hover()
  await page.getByRole('button', { name: 'Zoom in' }).click()
  const zoomed = await diagram.getAttribute('viewBox')

  // Only the text after the diagram differs, so its source is the same and the `viewBox` must be
  // exactly the one from before.
  await showText(page, `${item('graph TD\n  A --> B')}- Second`)
  await expect(rendered.getByText('Second')).toBeVisible()
  await expect(diagram).toHaveAttribute('viewBox', zoomed ?? '')
  await expect(diagram).not.toHaveAttribute('width')

  await showText(page, `${item('graph TD\n  A --> B --> C')}- Second`)
  await expect(diagram).toContainText('C')
  // A third node makes the chart taller. A height above the first fitted one shows that the new
  // diagram is fitted and has not inherited the zoomed box.
  await expect.poll(async () => (await boxOf(diagram)).height).toBeGreaterThan(fitted.height)
})

test('a diagram can be zoomed from its first moment on', async ({ page, openGallery }) => {
  test.slow()
  await openGallery({ page: 'markdown-text' })
  await page.evaluate(() => {
    // Clicks within the page as soon as the button is inserted, earlier than Playwright could.
    // Disconnecting first limits it to one click, even if that click changes the document again.
    const observer = new MutationObserver(() => {
      const button = document.querySelector<HTMLElement>('[data-md-action="mermaid-zoom-in"]')
      if (button) observer.disconnect()
      button?.click()
    })
    observer.observe(document.body, { subtree: true, childList: true })
  })
  const rendered = await showText(page, fence('graph TD\n  A --> B'))
  await expect(rendered.locator(drawing)).toBeVisible(firstUse)
  // By then its place has been measured, which must not undo the zoom.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)))
  await expect(rendered.locator('[data-mermaid-zoomed]')).toHaveCount(1)
})

test('two fingers zoom a diagram', async ({ page, openGallery }) => {
  test.slow()
  await openGallery({ page: 'markdown-text' })
  const diagram = (await showText(page, fence('graph TD\n  A --> B --> C'))).locator(drawing)
  await expect(diagram).toBeVisible(firstUse)
  await expect(diagram).not.toHaveAttribute('width')
  const fitted = await boxOf(diagram)
  const { x = 0, y = 0 } = (await diagram.boundingBox()) ?? {}
  const touch = await openDevtools(page)
  // Each number is one finger's distance from the diagram's left edge, and its position in the
  // list is the finger's id. Called without numbers it sends an empty list, which lifts all
  // fingers.
  const fingers = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...places: number[]) =>
    touch.send('Input.dispatchTouchEvent', { type, touchPoints: places.map((at, id) => ({ x: x + at, y: y + 60, id })) })
  await fingers('touchStart', 100)
  await fingers('touchStart', 100, 150)
  // The fingers start 50 pixels apart, at 100 and 150, and end 100 apart, at 75 and 175. Twice the
  // distance is twice the zoom, so half of the fitted width remains visible.
  for (const spread of [10, 20, 25]) await fingers('touchMove', 100 - spread, 150 + spread)
  await fingers('touchEnd')
  expect((await boxOf(diagram)).width).toBeCloseTo(fitted.width / 2, 0)
})

const incomplete = [
  // A label that never ends, kinds and shapes nobody can draw, and nothing to draw.
  'flowchart LR\n  A[Upload -->\n  this is no diagram',
  'gantt\n  title Plan',
  'flowchart LR\n  A@{ shape: doc, label: "File" } --> B',
  'flowchart LR',
]

test('a diagram that can’t be drawn whole shows its text', async ({ page, openGallery, complaints }) => {
  test.slow()
  await openGallery({ page: 'markdown-text' })
  // The valid diagram comes first. It proves that the library has loaded, so the others stay text
  // because they can't be drawn and not because drawing hasn't begun.
  const rendered = await showText(page, ['graph TD\n  A --> B', ...incomplete].map(fence).join('\n\n'))
  await expect(rendered.locator(drawing)).toHaveCount(1, firstUse)
  // With a list, `toHaveText` wants exactly one `pre` for each entry, in this order.
  await expect(rendered.locator('pre')).toHaveText(incomplete)
  expect(complaints).toEqual([])
})

test('a diagram that would take very long stays text, and neither the window nor the next diagram waits for it', async ({
  page,
  openGallery,
}) => {
  test.slow()
  await openGallery({ page: 'markdown-text' })
  const nodes = Array.from({ length: 24 }, (_, index) => `N${index}`)
  // Each of the 24 nodes points to the 23 others, which makes 552 edges.
  const all = nodes.flatMap((from) => nodes.filter((to) => to !== from).map((to) => `  ${from} --> ${to}`))
  const rendered = await showText(page, [`graph TD\n${all.join('\n')}`, 'graph TD\n  Later --> On'].map(fence).join('\n\n'))
  await expect(rendered.getByText('N0 --> N1', { exact: false })).toBeVisible()
  // A timer of 100 ms can only fire when the main thread is free. If the layout ran there, the
  // measured time would grow with it.
  const answeredAfter = await page.evaluate(async () => {
    const begun = performance.now()
    await new Promise((resolve) => setTimeout(resolve, 100))
    return performance.now() - begun
  })
  expect(answeredAfter).toBeLessThan(2_000)
  await expect(rendered.locator(drawing)).toContainText('Later', firstUse)
  // The last edge of the list, so its presence shows that the text was not cut short.
  await expect(rendered.locator('pre')).toContainText('N23 --> N22')
})

test('labels are words, whatever they look like', async ({ page, openGallery }) => {
  test.slow()
  const requests: string[] = []
  // Set up before the gallery opens. Every attempt to reach the host is noted and aborted, so the
  // test needs no network and still sees the attempt.
  await page.route('**://foreign.test/**', (route) => {
    requests.push(route.request().url())
    return route.abort()
  })
  await openGallery({ page: 'markdown-text' })
  const label = '<img src=https://foreign.test/a.png onerror=alert(1)> <a href=https://foreign.test>x</a>'
  // Four kinds of diagram, as labels take a different way into each. Besides the label, they try a
  // style, a click target, closing tags and an imported stylesheet.
  const sources = [
    `flowchart TD\n  A["${label}"] -->|<script>alert(2)</script>| B\n  style A fill:url(https://foreign.test/b.svg#c)\n  click B "javascript:alert(3)"`,
    `sequenceDiagram\n  A->>B: ${label}\n  Note over A: </text><image href="https://foreign.test/d.png"/>`,
    `classDiagram\n  class A {\n    +String x</text><foreignObject>y</foreignObject>\n  }`,
    `erDiagram\n  A ||--o{ B : "</text><style>@import 'https://foreign.test/e.css'</style>"`,
  ]
  // A script that ran would open an `alert`, and its text lands in the same list as the requests.
  // One empty list at the end therefore covers both.
  page.on('dialog', (dialog) => requests.push(dialog.message()))
  const rendered = await showText(page, sources.map(fence).join('\n\n'))
  await expect(rendered.locator(drawing).first()).toContainText('<img src=https://foreign.test/a.png', firstUse)
  const names = await rendered
    .locator(drawing)
    .locator('*')
    .evaluateAll((elements) => [...new Set(elements.map(({ localName }) => localName))])
  // A list of what may occur, not of what is forbidden, so an unexpected element fails too. Links,
  // images, scripts, styles and `foreignObject` are all outside it.
  const shapes = ['circle', 'defs', 'ellipse', 'g', 'line', 'marker', 'path', 'polygon', 'polyline', 'rect', 'text', 'tspan']
  expect(names.filter((name) => !shapes.includes(name))).toEqual([])
  expect(requests).toEqual([])
})

test('where the window is read from right to left, labels stay in their boxes', async ({ page, openGallery }) => {
  test.slow()
  await openGallery({ page: 'markdown-text', locale: 'ar' })
  // `showText` finds the field by its English label. Here it is found by its role, which doesn't
  // depend on the language of the window.
  await page.getByRole('textbox').first().fill(fence('classDiagram\n  class Oven {\n    +int degrees\n  }'))
  const diagram = page.locator(drawing)
  const member = diagram.locator('text', { hasText: 'degrees' })
  await expect(member).toBeVisible(firstUse)
  const [label, box] = [(await member.boundingBox())!, (await diagram.locator('rect').first().boundingBox())!]
  // Both edges are checked, since text anchored for the other direction would stick out on one
  // side of the box.
  expect(label.x).toBeGreaterThan(box.x)
  expect(label.x + label.width).toBeLessThan(box.x + box.width)
})
