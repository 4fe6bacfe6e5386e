/*
 * Checks what a copy puts on the clipboard when rendered markdown is selected. `copyFrom` selects
 * a stretch of the rendered text, sends a copy event through the page and reads back what the
 * page's own listener wrote. The tests compare this with the source for whole texts, for parts of
 * them and for a long sample answer. The last test also presses the real keys, using the selection
 * that `copyFrom` leaves behind.
 */
import type { Page } from '@playwright/test'
import { readFile } from 'node:fs/promises'
import { expect, test } from './gallery'

type Copied = { text: string; html: string } | null

/** Copies what lies between two pieces of the rendered text, both included; everything without them. Null: left to the browser. */
function copyFrom(page: Page, group: string, from = '', to = from): Promise<Copied> {
  return page.getByRole('group', { name: group, exact: true }).evaluate(
    (rendered, [first, last]) => {
      // Gives the first text node, in document order, that holds the piece, and the offset in it.
      // A piece that runs across two nodes, such as half bold words, is not found.
      const find = (piece: string): [Node, number] => {
        const walker = document.createTreeWalker(rendered, NodeFilter.SHOW_TEXT)
        for (let node = walker.nextNode(); node; node = walker.nextNode()) {
          const at = node.nodeValue?.indexOf(piece) ?? -1
          if (at >= 0) return [node, at]
        }
        throw new Error(`Nothing says "${piece}"`)
      }
      const range = document.createRange()
      range.selectNodeContents(rendered.querySelector('[data-markdown-content]') ?? rendered)
      // Without a first piece the range keeps the whole content. When only `from` is given, `to`
      // equals it and just that piece is selected.
      if (first && last) {
        range.setStart(...find(first))
        const [node, at] = find(last)
        // The end of a range is exclusive, so the length is added to take the last piece in.
        range.setEnd(node, at + last.length)
      }
      // `addRange` does nothing while the selection already holds a range, so an earlier one has
      // to go first.
      document.getSelection()?.removeAllRanges()
      document.getSelection()?.addRange(range)
      const clipboardData = new DataTransfer()
      const copy = new ClipboardEvent('copy', { bubbles: true, cancelable: true })
      // Firefox takes no data for an event that a script begins.
      Object.defineProperty(copy, 'clipboardData', { value: clipboardData })
      // `dispatchEvent` gives false once a listener has called `preventDefault`, which is how the
      // page shows that it has filled the clipboard itself.
      const isLeft = rendered.dispatchEvent(copy)
      return isLeft ? null : { text: clipboardData.getData('text/plain'), html: clipboardData.getData('text/html') }
    },
    [from, to] as const,
  )
}

const texts = [
  '## A *new* `upload`\n\nWith **two** tries, ~~three~~ and a [list of keys](https://example.com/keys).\n\n---\n\nThe end',
  'Code with ``a ` in it``, `` `at` its ends `` and `none`.',
  '````md\n```ts\nretry()\n```\n````\n\n```\nno language\n```',
  '3. Third\n4. Fourth\n   - [x] done\n   - [ ] open\n     more of it',
  '> First\n>\n> Second',
  '| A \\| B | `c` |\n| --- | --- |\n| **1** | [x](https://example.com) |\n| 2 |  |',
  'So $\\frac{1}{p}$ and\n\n$$\na < b\n$$',
  '<details>\n<summary>Why *not*?</summary>\n\nBecause.\n\n- One\n\n</details>',
  '```mermaid\nflowchart LR\n  A --> B\n```\n\nSee https://example.com/a_b',
]

test('what is copied out of a rendered text is the markdown it came from', async ({ page, openGallery }) => {
  test.slow()
  await openGallery({ page: 'markdown-text' })
  for (const text of texts) {
    await page.getByLabel('Markdown', { exact: true }).fill(text)
    // Rendering follows the typing with some delay, so the copy is repeated until it equals the
    // source.
    await expect.poll(async () => (await copyFrom(page, 'Rendered'))?.text).toBe(text)
  }
  // In the HTML a link to a local file keeps only its words and a local image only its file name,
  // while a web link keeps its address.
  const written =
    'See [the **notes**](notes/monday.md), ![Tides](a/tides.png), ![Piers](file:///b/piers.png) and [the web](https://example.com)'
  await page.getByLabel('Markdown', { exact: true }).fill(written)
  const copyHtml = async () => (await copyFrom(page, 'Rendered'))?.html
  await expect
    .poll(copyHtml)
    .toMatch(/^<p>See the <strong>notes<\/strong>, tides.png, piers.png and <a href="https:\/\/example\.com"[^>]*>the web<\/a><\/p>\n$/)

  await page.getByRole('button', { name: 'As a file, with its HTML' }).click()
  // Three ways to break a line, two blanks at its end, a backslash and a `<br>`, come out as the
  // same `<br>`.
  await page.getByLabel('Markdown', { exact: true }).fill('Roses  \n**are\\\nred**\n\nPier 4<br>\nHarbor')
  await expect.poll(copyHtml).toBe('<p>Roses<br><strong>are<br>red</strong></p>\n<p>Pier 4<br>Harbor</p>\n')
})

/**
 * Marks come along where the selection crosses blocks: "bold" alone copies bare, but from "words"
 * to "Mo" gives `**words** here`. List items keep their numbers, and code gets its fence only when
 * something outside it is selected too.
 */
const selections = [
  { name: 'words of a paragraph', text: 'Some **bold words** here\n\nMore', from: 'bold', copied: 'bold' },
  { name: 'two paragraphs', text: 'Some **bold words** here\n\nMore', from: 'words', to: 'Mo', copied: '**words** here\n\nMo' },
  { name: 'a few items', text: '1. One\n2. Two\n3. Three', from: 'Two', to: 'Three', copied: '2. Two\n3. Three' },
  { name: 'steps within steps', text: '1. One\n2. Two\n   1. a\n   2. b\n3. Three', from: 'b', to: 'Three', copied: '2. 2. b\n3. Three' },
  {
    name: 'items with boxes',
    text: '- [x] Flour is **there**\n- [ ] Salt\n  - [ ] is missing\n- [ ] Milk',
    from: 'there',
    to: 'missing',
    copied: '- [x] **there**\n- [ ] Salt\n  - [ ] is missing',
  },
  {
    name: 'code below a box',
    text: '- [x] Run\n\n  ```ts\n  bake()\n  ```\n- [ ] Eat',
    from: 'bake',
    to: 'Eat',
    copied: '- ```ts\n  bake()\n  ```\n- [ ] Eat',
  },
  {
    name: 'cells in a list',
    text: '- List\n\n  | A | B |\n  | - | - |\n  | 1 | 2 |',
    from: '1',
    to: '2',
    copied: '| 1 | 2 |\n| --- | --- |',
  },
  { name: 'lines of code', text: '```ts\nfirst()\nsecond()\nthird()\n```', from: 'first', to: 'second', copied: 'first()\nsecond' },
  {
    name: 'code and what follows',
    text: '```ts\nfirst()\nsecond()\n```\n\nText',
    from: 'second',
    to: 'Text',
    copied: '```ts\nsecond()\n```\n\nText',
  },
]

test('a piece of a text keeps what it needs to be read', async ({ page, openGallery }) => {
  test.slow()
  await openGallery({ page: 'markdown-text' })
  for (const { name, text, from, to, copied } of selections) {
    await page.getByLabel('Markdown', { exact: true }).fill(text)
    // Until the text is there, the words to begin with can't be found.
    const copy = () => copyFrom(page, 'Rendered', from, to).then((result) => result?.text, String)
    // A failed search arrives here as the text of its error, which differs from `copied`, so the
    // poll tries again.
    await expect.poll(copy, { message: name, timeout: 15_000 }).toBe(copied)
  }
})

test('a whole answer pastes as it was written, or as it reads', async ({ page, openGallery }) => {
  const sample = await readFile(new URL('../src/entries/gallery/markdown-samples/answer.md', import.meta.url), 'utf8')
  await openGallery({ page: 'markdown' })
  // The formulas have to be drawn before the copy, or the selection would hold something else.
  await expect(page.locator('.katex-display')).toBeVisible()
  const copied = await copyFrom(page, 'Answer')
  // Right-aligned columns are copied with plain dashes, so the colons are taken out of the sample
  // before comparing.
  expect(copied?.text).toBe(sample.trim().replaceAll('---:', '---'))
  expect(copied?.html).toContain('<h2>')

  const pasted = page.getByLabel('Pasted text')
  // The whole answer is still selected from `copyFrom`. The keys have to be pressed before the
  // field gets the focus.
  await page.keyboard.press('ControlOrMeta+c')
  await pasted.focus()
  await page.keyboard.press('ControlOrMeta+v')
  await expect(pasted).toHaveValue(copied?.text ?? '')

  await page.getByRole('button', { name: 'Without markdown' }).click()
  const { text = '' } = (await copyFrom(page, 'Answer', 'How long it takes', '510 ms')) ?? {}
  // Without markdown, cells are parted by tabs and boxes become signs.
  expect(text).toContain('How long it takes\n\nCase\tBefore\tAfter\tTries\nService is up\t82 ms')
  expect((await copyFrom(page, 'Answer'))?.text).toMatch(/☑ Retry once\n• ☐ Keep failed uploads/)
})
