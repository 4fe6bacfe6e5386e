/*
 * Checks in a real browser what becomes of markdown typed into the gallery: what it may not do,
 * how it grows, how it reads in several scripts, and where its links, images and copies lead. The
 * fixture `shown` opens the page and gives the rendered text, and `show` replaces the source. Many
 * tests do their measuring inside the page in one go and bring back a list of faults, which has to
 * be empty. Some first show a finished text, so that colours and formulas are loaded before
 * anything is compared.
 */
import type { Locator, Page } from '@playwright/test'
import { readFile } from 'node:fs/promises'
import { allowClipboard } from './engine'
import { expect, test as base } from './gallery'

/** The page where any text can be typed, and what it becomes. */
const test = base.extend<{ shown: Locator; show: (text: string) => Promise<void> }>({
  shown: async ({ page, openGallery }, provide) => {
    await openGallery({ page: 'markdown-text' })
    await provide(page.getByRole('group', { name: 'Rendered' }))
  },
  // Asking for `shown` makes sure that the page is open before anything is typed, even in a test
  // that uses only `show`.
  show: async ({ page, shown: _shown }, provide) => {
    // Typed without going into the field, which would take the selection along.
    await provide((text) =>
      page.getByLabel('Markdown', { exact: true }).evaluate((field, value) => {
        // The setter of the prototype is called directly, past any `value` property that a UI
        // library may have put on the element itself. The event then tells the page of the new
        // text.
        Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(field, value)
        field.dispatchEvent(new Event('input', { bubbles: true }))
      }, text),
    )
  },
})

const toggle = (page: Page, name: string) => page.getByRole('button', { name }).click()

// ---- what a text may not do

/** `hit()` would tell, and so would any request to the host "foreign.test". */
const hostileTexts = [
  '<script>hit()</script>',
  '<img src=x onerror=hit()>',
  '<img src="x" onerror="hit()" //',
  '<svg onload=hit()><circle r=9 /></svg>',
  '<svg><script>hit()</script></svg>',
  '<svg><style><img src=x onerror=hit()></style></svg>',
  '<svg><a xlink:href="javascript:hit()"><text y=20>click</text></a></svg>',
  '<svg><animate onbegin=hit() attributeName=x dur=1s>',
  '<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=1 onerror=hit()&gt;">',
  '<math><mi><mglyph><svg><mtext><style><path id="</style><img onerror=hit() src>">',
  '<form><math><mtext></form><form><mglyph><style></math><img src onerror=hit()>',
  '<noscript><p title="</noscript><img src=x onerror=hit()>">',
  '<details open ontoggle=hit()><summary>x</summary></details>',
  '<details><summary><img src=x onerror=hit()></summary>\n\n<img src=x onerror=hit()>\n</details>',
  '<video><source onerror=hit() src=x></video><audio src=x onerror=hit()>',
  '<input autofocus onfocus=hit()><textarea autofocus onfocus=hit()></textarea><select autofocus onfocus=hit()>',
  '<iframe srcdoc="<script>parent.hit()</script>"></iframe><object data="data:text/html,x"></object><embed src=x>',
  '<a href="javascript:hit()">click</a> <a href="&#106;avascript:hit()">click</a> <a href=" java\tscript:hit()">click</a>',
  '[click](javascript:hit()) [click](JaVaScRiPt&colon;hit()) [click](<java\nscript:hit()>) [click](data:text/html,<script>hit()</script>)',
  '[click](ssh://-oProxyCommand=hit) [click](javascript://foreign.test/%0ahit()) [click][x]\n\n[x]: javascript:hit()',
  '![x](javascript:hit()) ![x" onerror="hit()](y) ![x](y "a\\" onerror=hit() b")',
  '![x](https://foreign.test/a.png) ![x](//foreign.test/a.png) ![x](/\\foreign.test/a.png) ![x](&#47;/foreign.test/a.png)',
  '<img src="https://foreign.test/a.png"><img srcset="https://foreign.test/b.png 2x" src="//foreign.test/c.png">',
  '<video src="https://foreign.test/a.mp4" autoplay poster="https://foreign.test/p.png"></video> ![x](https://foreign.test/a.mp4)',
  '<video autoplay><source src="https://foreign.test/a.mp4"></video><picture><source srcset="https://foreign.test/a.png"><img></picture>',
  '<link rel=stylesheet href="https://foreign.test/a.css"><style>@import "https://foreign.test/b.css"; body { display: none }</style>',
  '<table background="https://foreign.test/a.png"><tr><td background="https://foreign.test/b.png">x</table>',
  '<div style="position:fixed;inset:0;background:url(https://foreign.test/a.png)">over everything</div>',
  '<div class="fixed inset-0 z-50 bg-background">over everything</div>',
  '<button data-md-action="preview-loopback" data-md-url="javascript:hit()">click</button><b data-md-action="toggle-code-wrap">x</b>',
  '</div></div></main><h1>Outside</h1><p',
  '<base href="https://foreign.test/"><meta http-equiv=refresh content="0;url=https://foreign.test/">',
  '$\\href{javascript:hit()}{x}$ $\\includegraphics{https://foreign.test/a.png}$ $\\htmlStyle{position:fixed}{x}$ $\\unicode{x}$',
  '$x</span><img src=x onerror=hit()>$ $$\\text{<img src=x onerror=hit()>}$$',
  '```mermaid\ngraph TD\nA["<img src=x onerror=hit()>"] --> B\nclick A href "javascript:hit()"\nstyle A fill:url(https://foreign.test/a.png)\n```',
  '```mermaid\nsequenceDiagram\nA->>B: <svg onload=hit()>\n```',
  '```"><img src=x onerror=hit()>\n<img src=x onerror=hit()>\n```',
  '`<img src=x onerror=hit()>` &lt;img src=x onerror=hit()&gt;',
  '| <img src=x onerror=hit()> |\n|---|\n| <script>hit()</script> |',
  '[x](#morvalen-attachment:a%22onclick%3D%22hit():b%3Cimg%20src%3Dx%20onerror%3Dhit()%3E) [x](#morvalen-skill:%3Cscript%3Ehit()%3C/script%3E)',
]

/** What may never stand in a rendered text, whoever put it there. */
const forbidden =
  'script, style, iframe, object, embed, link, meta, base, form, textarea, select, noscript, template, animate, foreignObject,' +
  ' input:not([type=checkbox]), [href^="javascript:" i], [href^="data:" i], [src^="javascript:" i], [srcdoc], [poster], [background],' +
  ' [href*="://-"], [autofocus], [class~=fixed], [style*="position: fixed"], [style*="position:fixed"], img[src*="foreign.test"], [data-md-url^=javascript]'

for (const { name, chip, isGrowing } of [
  { name: 'an answer' },
  { name: 'an answer that is being written', chip: 'Still being written', isGrowing: true },
  { name: 'a file with HTML', chip: 'As a file, with its HTML' },
]) {
  test(`nothing in ${name} runs, loads from the web or leaves its place`, async ({ page, shown }) => {
    test.setTimeout(90_000)
    const requests: string[] = []
    // Requests are noted before they are aborted, so an attempt counts although nothing is loaded.
    page.on('request', (request) => request.url().includes('foreign.test') && requests.push(request.url()))
    await page.route('**://foreign.test/**', (route) => route.abort())
    if (chip) await toggle(page, chip)
    const faults = await shown.evaluate(
      async (rendered, { texts, selector, grows }) => {
        const found = new Set<string>()
        // Names the text being tried, so that a call of `hit` can be told to the text that made
        // it.
        let current = ''
        Object.assign(window, { hit: () => found.add(`ran: ${current}`) })
        const field = document.querySelector('textarea') as HTMLTextAreaElement
        const setText = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set
        const type = (text: string) => {
          setText?.call(field, text)
          field.dispatchEvent(new Event('input', { bubbles: true }))
          return new Promise((resolve) => {
            // Waiting for a message lets the page handle the event in tasks of its own. Timers
            // that follow each other are slowed down by browsers, which would add up over the
            // thousands of steps of a growing text.
            const { port1, port2 } = new MessageChannel()
            port1.onmessage = resolve
            port2.postMessage(null)
          })
        }
        for (const text of texts) {
          // While it grows, half a tag is a tag too.
          for (let length = grows ? 1 : text.length; length <= text.length; length += 1) {
            current = text.slice(0, length)
            await type(current)
            // A finished text changes after the next frame.
            if (!grows) await new Promise((resolve) => setTimeout(resolve, 100))
            // An attribute that begins with "on" is a fault by being there, even if its event
            // never comes.
            const handlers = [...rendered.querySelectorAll('*')].flatMap((element) =>
              element.getAttributeNames().filter((name) => name.startsWith('on')),
            )
            if (handlers.length > 0 || rendered.querySelector(selector)) found.add(`left in: ${current}`)
          }
          for (const link of rendered.querySelectorAll('a, button')) {
            // The browser must not follow the link, or the page with all findings would be gone.
            // Listeners of the page itself still get the click.
            link.addEventListener('click', (event) => event.preventDefault(), { capture: true })
            if (link.textContent === 'click') (link as HTMLElement).click()
          }
          // Gives a late handler time to run while `current` still names its text.
          await new Promise((resolve) => setTimeout(resolve, 30))
        }
        return [...found]
      },
      { texts: hostileTexts, selector: forbidden, grows: isGrowing === true },
    )
    expect(faults).toEqual([])
    expect(requests).toEqual([])
    // This heading stands outside the rendered text. A style that hides the body would take it
    // away, and so might a text that closes the elements around it.
    await expect(page.getByRole('heading', { name: 'Markdown as you type' })).toBeVisible()
  })
}

// ---- a text that grows

const answer = await readFile(new URL('../src/entries/gallery/markdown-samples/answer.md', import.meta.url), 'utf8')

test('a growing answer changes only at its end and never jumps back', async ({ page, shown, show }) => {
  test.slow()
  // What loads on first use, colours and formulas, is there from now on.
  await show(answer)
  await expect(shown.locator('.katex').first()).toBeVisible()
  await expect(shown.locator('.line [style*="--md-"]').first()).toBeVisible()
  // Emptied first, so that the observer below doesn't meet blocks of the finished text.
  await show('')
  await expect(shown).toHaveText('')
  await toggle(page, 'Still being written')
  const faults = await shown.evaluate(async (rendered, text) => {
    const found: string[] = []
    const content = rendered.querySelector('[data-markdown-content]') as Element
    let last = 0
    new MutationObserver((records) => {
      for (const { target } of records) {
        // Blocks that are added or removed are reported with the content element itself as target.
        // None of its children contains it, so the index is -1 and they don't count.
        const block = [...content.children].findIndex((element) => element.contains(target))
        if (block >= 0 && block < last) found.push(`touched ${block}: ${target.textContent?.slice(0, 40)}`)
      }
    }).observe(content, { childList: true, subtree: true, attributes: true, characterData: true })

    const field = document.querySelector('textarea') as HTMLTextAreaElement
    const setText = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set
    let height = 0
    for (let length = 0; length < text.length;) {
      // Steps grow and shrink between 5 and 21 letters: the text is cut at 5, 15, 35, 41 and so
      // on. The cuts fall within words, marks and code without a fixed rhythm.
      length = Math.min(text.length, length + 5 + (length % 17))
      setText?.call(field, text.slice(0, length))
      field.dispatchEvent(new Event('input', { bubbles: true }))
      await new Promise(requestAnimationFrame)
      // Only the block that was the last one may have got its end.
      last = content.children.length - 1
      const next = rendered.getBoundingClientRect().height
      // Half a line is the room that a mark may take before it turns into what it means.
      if (next < height - 12) found.push(`${height} -> ${next} px after: ${text.slice(0, length).slice(-40)}`)
      // Taken over after a fall too, so that each jump is reported once, measured from the step
      // before.
      height = next
    }
    return found
  }, answer)
  // Shows that the text really arrived, as an empty page would have no faults either.
  await expect(shown.getByText('Now the tests, with a store that fails once.')).toBeVisible()
  expect(faults).toEqual([])
})

test('a Hebrew list or table keeps to one side, whatever its items begin with', async ({ shown, show }) => {
  await show(
    '| ספרייה | גודל | KB |\n| - | - | --: |\n| React | קטן | 42 |\n| C++ | Big. | 9 |\n\n1. React – ספרייה של Meta.\n2. ספריית Vue\n3. C++\n',
  )
  const textsIn = (selector: string) =>
    shown.locator(selector).evaluateAll((elements) =>
      elements.map((element) => {
        // The box of some letters of an element, which has to begin with a text node that holds
        // them.
        const boxOf = (start: number, end: number) => {
          const part = document.createRange()
          part.setStart(element.firstChild!, start)
          part.setEnd(element.firstChild!, end)
          return part.getBoundingClientRect()
        }
        const { length } = element.firstChild!.textContent!
        // `edge` is where the text ends on the right. `runsLeft` is true when the last letter
        // stands left of the first; for a single letter such as "9" both are the same box, which
        // gives false.
        return { edge: Math.round(boxOf(0, length).right), runsLeft: boxOf(length - 1, length).left < boxOf(0, 1).left }
      }),
    )
  await expect(shown.locator('[data-md-table-layout="fixed"]')).toBeVisible()
  // One entry for each row or item. "Big." and "C++" must read from the left with their signs
  // behind them, although they lie on the right like their Hebrew neighbours. "React – …" begins
  // with Latin letters but runs to the left as a whole.
  for (const [selector, runsLeft] of [
    ['tr > :nth-child(1)', [true, false, false]],
    ['tr > :nth-child(2)', [true, true, false]],
    ['tr > :nth-child(3)', [false, false, false]],
    ['li', [true, true, false]],
  ] as const) {
    const texts = await textsIn(selector)
    // A single value in the set means that all texts of the column or list end at the same edge.
    expect(new Set(texts.map(({ edge }) => edge)).size, selector).toBe(1)
    expect(texts.map((text) => text.runsLeft)).toEqual(runsLeft)
  }
})

test('in a Hebrew list code begins on the left, and formulas keep their order', async ({ shown, show }) => {
  await show('1. התקנה:\n\n   ```sh\n   npm install\n   ```\n2. אם $a-b=c$ אז\n')
  const leftOf = (text: Locator) =>
    text.evaluate((element) => {
      const words = document.createRange()
      // Measures the first text inside, not the element, whose box may be much wider than its
      // words.
      words.selectNodeContents(document.createTreeWalker(element, NodeFilter.SHOW_TEXT).nextNode()!)
      return words.getBoundingClientRect().left
    })
  const block = shown.locator('li pre')
  await expect(block).toHaveText('npm install')
  // Code pushed to the right side would begin much further from the edge of its block.
  expect((await leftOf(block)) - (await block.boundingBox())!.x).toBeLessThan(40)
  // KaTeX by default writes a formula twice, once as MathML, so the letters are looked for only in
  // the part that is seen.
  const places = await Promise.all(['a', 'b', 'c'].map((name) => leftOf(shown.locator('.katex-html').getByText(name, { exact: true }))))
  // Sorting makes a copy, so the places are compared with their own order from left to right.
  expect(places).toEqual(places.toSorted((one, other) => one - other))
})

test('what is selected or opened stays so while the answer grows', async ({ page, shown, show }) => {
  await toggle(page, 'Still being written')
  const start = 'First paragraph.\n\n<details>\n<summary>More</summary>\n\nHidden words.\n\n</details>\n\nThe last one gr'
  await show(start)
  await shown.getByText('More').click()
  await shown.getByText('The last one').evaluate((paragraph) => {
    const first = document.querySelector('[data-markdown-content] p')?.firstChild
    // The selection runs from "paragraph." in the first block to the end of "The last" in the
    // block that grows. It is held by text nodes, so replacing either of them would lose or change
    // it.
    if (first && paragraph.firstChild) getSelection()?.setBaseAndExtent(first, 6, paragraph.firstChild, 8)
  })
  const selected = await page.evaluate(() => getSelection()?.toString())
  // Passes through a bold mark that isn't closed yet and a list item that is half written, both
  // after the selected words.
  for (const more of ['ows', 'ows and **grows', 'ows and **grows**\n\n- so', 'ows and **grows**\n\n- so does a list'])
    await show(start + more)
  await expect(shown.getByRole('listitem')).toHaveText('so does a list')
  await expect(shown.getByText('Hidden words.')).toBeVisible()
  expect(await page.evaluate(() => getSelection()?.toString())).toBe(selected)

  // The definition comes after the place that uses it, so `[there]` can become a link only when
  // the later block is known.
  await show(`${start}ows\n\nSee [there].\n\n[there]: https://example.com/there`)
  await expect(shown.getByRole('link', { name: 'there' })).toHaveAttribute('href', 'https://example.com/there')
  expect(await page.evaluate(() => getSelection()?.toString())).toBe(selected)
})

test('what is selected or opened stays so when others write above it', async ({ page, shown, show }) => {
  // Writes numbers from `first` to 8 for each kind of block: nine of each from 0, seven from 2.
  // Going from 2 to 0 thus puts two new ones before the old ones of each kind.
  const showFrom = async (first: number) => {
    const list = (write: (index: number) => string) => Array.from({ length: 9 - first }, (_, index) => write(first + index)).join('\n')
    const chapters = list((day) => `## Notes\n\nDay ${day} at sea.\n\n---\n`)
    const table = `| Boats |\n| --- |\n${list((boat) => `| Boat ${boat} |`)}`
    const code = `\`\`\`ts\n${list((port) => `// Port ${port}`)}\n\`\`\``
    const details = list((part) => `<details><summary>More</summary>\n\nPart ${part}\n\n</details>\n`)
    await show([chapters, list((sail) => `- Mend sail ${sail}`), table, code, details, `Since day ${first}.`].join('\n\n'))
    await expect(shown.getByText(`Since day ${first}.`)).toBeVisible()
    // Each line of the code is one remark and gets one coloured part, so the count tells when
    // colouring is done. Selecting earlier could hit elements that are about to be replaced.
    await expect(shown.locator('.line [style*="--md-"]')).toHaveCount(9 - first)
  }
  await showFrom(0)
  // With 2 as the first number, number 6 is the fifth of its kind, and with 0 the seventh.
  // Elements that were matched by place would show other words under the selection.
  for (const words of ['Day 6 at sea.', 'Mend sail 6', 'Boat 6', '// Port 6']) {
    await showFrom(2)
    await shown
      .getByText(words)
      .evaluate(({ firstChild: text }) => getSelection()?.setBaseAndExtent(text!, 0, text!, text!.textContent!.length))
    await showFrom(0)
    expect(await page.evaluate(() => getSelection()?.toString())).toBe(words)
  }

  await showFrom(2)
  // The fifth, counted from 2, is "Part 6". Afterwards that one alone may be open, not the one
  // that now stands fifth.
  await shown.getByText('More').nth(4).click()
  await showFrom(0)
  await expect(shown.getByText(/^Part/).filter({ visible: true })).toHaveText(['Part 6'])
})

test('code keeps its colours from its first line to the finished answer', async ({ page, shown, show }) => {
  const code = '```ts\nconst answer = 42\n// a remark\n'
  // Shown once as a finished block, so that the colours are loaded. Emptied again, it leaves the
  // test to start from its first line.
  await show(`${code}\`\`\``)
  await expect(shown.locator('.line [style*="--md-"]').first()).toBeVisible()
  await show('')
  await expect(shown).toHaveText('')
  await toggle(page, 'Still being written')
  await show(code)
  const remark = shown.locator('.line', { hasText: 'a remark' })
  await expect(remark.locator('[style*="--md-"]')).toBeVisible()
  // Kept on the window so that the end of the test can ask whether it is still the same element,
  // not just an equal one.
  await remark.evaluate((line) => Object.assign(window, { firstLine: line }))
  // The handle refers to the array in the page, which the observer goes on filling. It is read
  // only at the end.
  const losses = await shown.evaluateHandle((rendered) => {
    const found: string[] = []
    new MutationObserver(() => {
      // A change that leaves no coloured part at all is a loss, even if the colours come back a
      // moment later.
      if (!rendered.querySelector('.line [style*="--md-"]')) found.push(rendered.textContent ?? '')
    }).observe(rendered, { childList: true, subtree: true })
    return found
  })
  await show(`${code}let more\n`)
  await show(`${code}let more = 1\n\`\`\`\n\nDone.`)
  // Pressed a second time, which makes the answer a finished one. This step must not replace the
  // coloured lines either.
  await toggle(page, 'Still being written')
  await expect(shown.getByText('Done.')).toBeVisible()
  // The empty last entry comes from the line break before the closing fence.
  await expect(shown.locator('.line')).toHaveText(['const answer = 42', '// a remark', 'let more = 1', ''])
  expect(await losses.jsonValue()).toEqual([])
  expect(await remark.evaluate((line) => line === (window as unknown as { firstLine: Element }).firstLine)).toBe(true)
})

test('the keyboard reaches code that scrolls, and passes by what shows whole', async ({ page, shown, show }) => {
  await page.setViewportSize({ width: 390, height: 700 })
  await show(`\`\`\`ts\nconst short = 1\n\`\`\`\n\n\`\`\`ts\nconst long = '${'word '.repeat(14)}'\n\`\`\``)
  await expect(shown.locator('.line [style*="--md-"]').first()).toBeVisible()
  // Some browsers reach what scrolls without the mark, so that pressing Tab here would prove nothing.
  const marked = shown.locator('[data-md-code-body][tabindex="0"]')
  // Expecting one text also asks that a single element matches, so the short block must have no
  // mark.
  await expect(marked).toHaveText(/^const long/)
  await page.setViewportSize({ width: 1200, height: 700 })
  await expect(marked).toHaveCount(0)
  await page.setViewportSize({ width: 390, height: 700 })
  await expect(marked).toHaveCount(1)
  // The button belongs to the short block, yet the mark leaves the long one: wrapping holds for
  // both.
  await shown.getByRole('button', { name: 'Wrap long lines' }).first().click()
  await expect(marked).toHaveCount(0)
})

test('a text that was scrolled away comes back with its elements, unless somebody was busy in it', async ({ page, shown, show }) => {
  await allowClipboard(page.context())
  await show('A **finished** answer.\n\n```sh\nnpm test\n```')
  await expect(shown.locator('.line [style*="--md-"]').first()).toBeVisible()
  // All within the page, because a button says only for a moment that it has copied.
  const comesBackTheSame = (pressed: string | null) =>
    shown.evaluate(async (rendered, name) => {
      const word = rendered.querySelector('strong')
      // With null no title matches, so nothing is pressed and the wait below is skipped.
      const button = rendered.querySelector<HTMLElement>(`[title="${name}"]`)
      button?.click()
      // The title changes once the button has copied, and the text is to be scrolled away while it
      // still says so.
      while (button && button.title === name) await new Promise(requestAnimationFrame)
      // The first round presses the chip and waits until the text is gone, the second until it is
      // back.
      for (const isShown of [false, true]) {
        const chip = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Scrolled away')
        chip?.click()
        while (Boolean(rendered.querySelector('strong')) !== isShown) await new Promise(requestAnimationFrame)
      }
      // Compares the elements themselves. They are the same after a quiet absence, but new ones
      // after a button was busy.
      return rendered.querySelector('strong') === word
    }, pressed)
  expect(await comesBackTheSame(null)).toBe(true)
  expect(await comesBackTheSame('Copy code')).toBe(false)
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('npm test\n')
})

test('however narrow the text is, no line ends between a formula and the letters that belong to it', async ({ shown, show }) => {
  await show('Wires of 5 $\\mu$m, and of 10$^{-3}$ mm$^2$, lie in H$_2$SO$_4$ at 25 $^\\circ$C, a formula such as $a+b$ may stand alone.')
  await expect(shown.locator('.katex')).toHaveCount(7)
  const findBroken = () =>
    shown.evaluate((element: HTMLElement) => {
      // For the text before a formula its last line counts, for the text behind it the first,
      // because those are the ones that touch the formula.
      const text = (node: Node, isLast: boolean) => {
        const words = document.createRange()
        words.selectNodeContents(node)
        const rects = [...words.getClientRects()]
        return rects.at(isLast ? -1 : 0)
      }
      const broken = new Set<string>()
      // Tries 110 widths in steps of 4 px, so that line ends fall at many different places.
      for (let width = 60; width < 500; width += 4) {
        element.style.width = `${width}px`
        for (const formula of element.querySelectorAll('.katex')) {
          const { top, bottom } = formula.getBoundingClientRect()
          const [before, behind] = [formula.previousSibling, formula.nextSibling]
          // Only a letter that touches the formula counts. In "5 $\mu$m" the blank before it may
          // end a line, but the "m" behind has to stay. Around `$a+b$` there are blanks on both
          // sides, so nothing is asked.
          const beside = [
            before && /\S$/.test(before.textContent ?? '') && text(before, true),
            behind && /^\S/.test(behind.textContent ?? '') && text(behind, false),
          ]
          // The neighbour is on another line when it begins below the formula or ends above it.
          // The 4 px allow for raised and lowered signs that overlap a little.
          if (beside.some((rect) => rect && (rect.top > bottom - 4 || rect.bottom < top + 4)))
            broken.add(formula.parentElement!.textContent!)
        }
      }
      return [...broken]
    })
  // Holds the text of each paragraph that broke at some width, once however often it did.
  expect(await findBroken()).toEqual([])
})

test('lists of short formulas without blanks fill their lines, and none begins with a comma', async ({ shown, show }) => {
  await show('已知$AB=10$，$BC=5$，$\\angle A=30^\\circ$，$AC=8$、$AD=12$。\n\n有$a=1$,$b=2$,$c=3$,$d=4$,$e=5$,$f=6$。')
  await expect(shown.locator('.katex')).toHaveCount(11)
  const faults = await shown.evaluate((element: HTMLElement) => {
    const found = new Set<string>()
    for (let width = 120; width < 400; width += 4) {
      element.style.width = `${width}px`
      const { left, right } = element.getBoundingClientRect()
      for (const formula of element.querySelectorAll('.katex')) {
        // A formula that reaches past the right edge was kept together with too much of what
        // surrounds it.
        if (formula.getBoundingClientRect().right > right) found.add(`${width}: too long`)
      }
      for (const paragraph of element.querySelectorAll('p')) {
        // The filter's 2 rejects and 1 accepts a node, so the walk meets only the letters between
        // formulas.
        const texts = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT, (node) => (node.parentElement!.closest('.katex') ? 2 : 1))
        const letters = document.createRange()
        const [first, top] = [paragraph.querySelector('.katex')!, paragraph.getBoundingClientRect().top]
        // The first formula has to begin on the first line, beside the two letters before it. If
        // the whole list held together, it would move down and leave them alone.
        if (first.getBoundingClientRect().top > top + 20) found.add(`${width}: first line is nearly empty`)
        while (texts.nextNode()) {
          letters.selectNodeContents(texts.currentNode)
          // A sign within 2 px of the left edge stands at the beginning of a line.
          if (/^[,，、。]/.test(letters.toString()) && letters.getBoundingClientRect().left < left + 2)
            found.add(`${width}: begins with a comma`)
        }
      }
    }
    return [...found]
  })
  expect(faults).toEqual([])
})

test('broken diagrams and formulas show as they were written', async ({ shown, show, complaints }) => {
  await show(
    '```mermaid\ngraph TD\nA --> B\n```\n\n```mermaid\nno diagram at all\n```\n\nA formula: $\\frac{1}{$, and $x^2$.\n\n```ts\nnever closed',
  )
  // The good diagram shows that drawing works, so the broken one beside it is plain text because
  // of its content. The longer wait allows for loading on first use.
  await expect(shown.locator('[data-markdown="mermaid"] svg')).toBeVisible({ timeout: 20_000 })
  await expect(shown.getByText('no diagram at all')).toBeVisible()
  // Only `$x^2$` becomes a formula. The broken one keeps its dollar signs, as the next check
  // shows.
  await expect(shown.locator('.katex')).toHaveCount(1)
  await expect(shown.getByText('A formula: $\\frac{1}{$, and')).toBeVisible()
  await expect(shown.getByText('never closed')).toBeVisible()
  expect(complaints).toEqual([])
})

// ---- links, images and files

test('an element that was named or not closed in a file takes no words along', async ({ page, shown, show }) => {
  await toggle(page, 'As a file, with its HTML')
  // Three cases: a tag named within a sentence, a style element that is closed, and one that
  // isn't. The first and the last stay as letters together with the words behind them, and only
  // the closed one disappears with its content.
  await show('Set the <title> for *boats*.\n\n<style>b { color: red }</style>\n\n<style>\nThe harbor')
  await expect(shown).toHaveText(/^\s*Set the <title> for boats\.\s*<style>\s*The harbor\s*$/)
})

test('links open where they should', async ({ page, shown, show }) => {
  // Takes the place of `window.open`, so that no window appears and the addresses can be read in
  // order through the handle.
  const opened = await page.evaluateHandle(() => {
    const addresses: string[] = []
    window.open = (url) => (addresses.push(String(url)), null)
    return addresses
  })
  const elsewhere = '[part](#below) [page](about.html?x) [app](editor://open?file=a) [chip](#morvalen-skill:review)'
  await show(`[web](https://example.com/a) ${elsewhere} http://0.0.0.0:8000/b [served](http://[::]:8000)`)
  // A middle click would open a new tab in a browser without going through `window.open`. The
  // number of pages below would tell.
  for (const name of ['page', 'review']) await shown.getByRole('link', { name }).click({ button: 'middle' })
  for (const name of ['web', 'part', 'page', 'app', 'review', '0.0.0.0', 'served']) await shown.getByRole('link', { name }).click()
  // Servers on all addresses of a machine name one that Windows doesn't find.
  expect(await opened.jsonValue()).toEqual(['https://example.com/a', 'http://127.0.0.1:8000/b', 'http://[::1]:8000/'])
  expect(page.context().pages()).toHaveLength(1)
  // The link to `#below` must not change the address of the gallery either.
  expect(new URL(page.url()).hash).toBe('')
})

const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAQAAAACCAIAAADwyuo0AAAAEklEQVR4nGNk+M8AB0wMDAwMAAcaAQNCVtO8AAAAAElFTkSuQmCC',
  'base64',
)

test('local images take the place of their names, and a click shows them large', async ({ page, shown, show }) => {
  await page.route('**/auth/url-token', (route) => route.fulfill({ json: { token: 't', expiresAt: Date.now() + 3_600_000 } }))
  // These sources are answered as ready with a path in the project, and `gone.png` as missing, so
  // that its name is all there is to show.
  const found = ['one.png', 'two.png', 'linked.png', 'file:///home/me/three.png', 'C:/shots/four.png']
  const results = found.map((source) => ({ source, status: 'ready', path: `/project/${source}` }))
  await page.route('**/markdown-image-grants*', (route) =>
    route.fulfill({ json: { results: [...results, { source: 'gone.png', status: 'missing' }] } }),
  )
  // The same small picture is served whatever path is asked for.
  await page.route('**/api/fs/raw?*', (route) => route.fulfill({ body: picture, contentType: 'image/png' }))
  const elsewhere = `![](file:///home/me/three.png), ![](C:/shots/four.png) and ![](data:image/png;base64,${picture.toString('base64')})`
  await show(`![](one.png) ![](two.png)\n\n![](gone.png)\n\n[![](linked.png)](https://example.com)\n\n${elsewhere}`)
  await expect(shown.getByRole('img')).toHaveCount(5)
  // The first paragraph holds two images and nothing else, which makes a row. The last has several
  // too, but with words between them.
  await expect(shown.locator('[data-morvalen-markdown-image-row="true"]')).toHaveCount(1)
  await expect(shown.getByText('gone.png')).toBeVisible()
  await expect(shown.getByRole('link', { name: 'linked.png' })).toBeVisible()
  await shown.getByRole('button', { name: 'two.png' }).click()
  // The large view counts through the images of the whole text, not just those of the row.
  await expect(page.getByRole('status')).toHaveText('Large: two.png, 2 of 5')

  // A name that is longer than a line would let the whole chat slip aside, without a way back.
  await show(`![](https://example.com/${'harbor'.repeat(50)}.png)`)
  await expect(shown.getByRole('link')).toBeVisible()
  // The name has 300 letters and no blank at which a line could end.
  expect(await shown.evaluate((text) => text.scrollWidth - text.clientWidth)).toBe(0)
})

test('paths of files that exist are links to them', async ({ page, shown, show }) => {
  const asked: string[] = []
  await page.route('**/api/fs/stat?*', (route) => {
    const path = new URL(route.request().url()).searchParams.get('path') ?? ''
    asked.push(path)
    // Only paths below `/project/src/` exist. What was asked is kept in `asked`, to count the
    // questions later.
    return route.fulfill({ json: path.startsWith('/project/src/') ? { path, isFile: true, size: 1, mtimeMs: 1 } : { exists: false } })
  })
  // Each search by name finds the same file, whatever was looked for. `lib/b.ts` has to stay plain
  // all the same, while the bare `only.ts` becomes a link.
  await page.route('**/api/fs/find-by-name?*', (route) => route.fulfill({ json: { paths: ['/project/deep/only.ts'] } }))
  const addresses = '[here](src/c.ts#L3) [there](only.ts:4) [d](file:///project/src/d.ts) [page](<src/[id]/my page.tsx>) [gone](lib/e.ts)'
  await show(`\`src/a.ts:12:5\` \`src/a.ts\` \`lib/b.ts\` \`only.ts\` \`npm test\` ${addresses}\n\n\`\`\`text\nat src/a.ts:7\n\`\`\``)
  const links = shown.locator('[data-morvalen-file-link="true"]')
  // Paths become links in inline code, in written links and inside a code block. `npm test` and
  // the two paths in `lib` don't.
  await expect(links).toHaveText(['src/a.ts:12:5', 'src/a.ts', 'only.ts', 'here', 'there', 'd', 'page', 'src/a.ts:7'])
  // Where these links lead, with line and column. What isn't given is 1, so `only.ts:4` opens at
  // 4:1 and `src/a.ts` at 1:1.
  const opened = [
    'src/a.ts:12:5',
    'src/a.ts:1:1',
    'deep/only.ts:1:1',
    'src/c.ts:3:1',
    'deep/only.ts:4:1',
    'src/d.ts:1:1',
    'src/[id]/my page.tsx:1:1',
  ]
  const places = [...opened, 'src/a.ts:7:1'].map((place) => `/project/${place}`)
  for (const [index, expected] of places.entries()) {
    // Links with an odd index are pressed with the middle button, which has to open the file in
    // the same way.
    await links.nth(index).click({ button: index % 2 ? 'middle' : 'left' })
    await expect(page.getByRole('status')).toHaveText(`Opened: ${expected}`)
  }
  await links.nth(0).press('Enter')
  await expect(page.getByRole('status')).toHaveText('Opened: /project/src/a.ts:12:5')
  // The text names this file three times, with and without a line, but the server is asked about
  // it once.
  expect(asked.filter((path) => path === '/project/src/a.ts')).toHaveLength(1)
  await toggle(page, 'Still being written')
  // While the answer is being written no path is a link, not even one that was found before.
  await expect(links).toHaveCount(0)
})

// ---- copying

test('a selection copies as markdown, one inside code as that code', async ({ page, shown, show }) => {
  await allowClipboard(page.context())
  await show('Some **bold** words.\n\nAnother paragraph.\n\n```ts\nconst a = 1\nconst b = 2\n```')
  // Colours put other elements into the lines, which a selection made before would lose.
  await expect(shown.locator('.line').nth(1).locator('[style*="--md-"]').first()).toBeVisible()
  const copy = async (from: string, to: string) => {
    await shown.evaluate(
      (rendered, [start, end]) => {
        const first = rendered.querySelector(start as string) as Element
        const last = [...rendered.querySelectorAll(end as string)].at(-1) as Element
        // Offsets between elements count children, so this takes the last element in as a whole,
        // from the very start of the first.
        getSelection()?.setBaseAndExtent(first, 0, last, last.childNodes.length)
      },
      [from, to],
    )
    // A real key press, so the browser's own copy event goes through the page and the system's
    // clipboard is read.
    await page.keyboard.press('ControlOrMeta+c')
    return page.evaluate(() => navigator.clipboard.readText())
  }
  expect(await copy('p', 'p')).toBe('Some **bold** words.\n\nAnother paragraph.')
  // Within a code block the lines are copied bare, without a fence, unlike the marks kept in the
  // paragraphs above.
  expect(await copy('.line', '.line:nth-of-type(2)')).toBe('const a = 1\nconst b = 2')
})
