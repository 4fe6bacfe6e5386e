/*
 * Renders whole texts through the public functions and compares the markup. Several inputs are
 * extreme on purpose: nesting, open marks and long blanks must neither throw nor take long.
 */
import { expect, test } from 'vitest'
import { renderMarkdownNow, renderMarkdownSync } from './markdown-html'

/**
 * Gives the first block only, so it suits texts that form a single one.
 */
const render = (text: string) => renderMarkdownNow(text, { streaming: false, imageMode: 'local', rawHtml: 'sanitize' })[0]?.html

test('quotes nested too deeply for the parser show as they were written', () => {
  // The paragraph ends without a line break, unlike those from the parser: the text was escaped as
  // a whole.
  expect(render(`${'>'.repeat(5_000)} <b>`)).toBe(`<p>${'&gt;'.repeat(5_000)} &lt;b&gt;</p>`)
})

test('marks show as they were written where the search for their ends would hold the window up', () => {
  const open = '*a_ ~~b '.repeat(3_000)
  expect(render(`${open}c_ d~~ e*`)).toBe(`<p>${open}c_ d~~ e*</p>\n`)
  // Some pairs still become emphasis, nested in each other, while the marks in the middle stay as
  // text.
  expect(render(`${'*a '.repeat(2_000)}${' c*'.repeat(2_000)}`)).toMatch(/^<p><em>a <em>a .* \*a  c\* c\*.* c<\/em> c<\/em><\/p>\n$/)
  // Names have these marks, too, and long texts many that are closed.
  const ordinary = 'a_long_name **b** '.repeat(2_500)
  expect(render(ordinary)?.match(/<strong>/g)).toHaveLength(2_500)
})

test('lines of a log and names of characters stay in what somebody typed', () => {
  const blocks = renderMarkdownNow('Why [error] and &nbsp;?\n\n[error]: timeout', {
    streaming: false,
    imageMode: 'label',
    rawHtml: 'typed',
  })
  // In plain markdown the second line would define a link address: it would vanish, and "[error]"
  // above would become a link.
  expect(blocks.map(({ html }) => html.trim())).toEqual(['<p>Why [error] and &amp;nbsp;?</p>', '<p>[error]: timeout</p>'])
})

test('a pasted table whose lines are filled up with blanks does not hold the window up', () => {
  const row = `${'harbour'.padEnd(200)}\n`
  // The input is 500 lines of 201 characters, about 100,000 in all.
  const started = performance.now()
  expect(renderMarkdownSync(row.repeat(500), 'typed').match(/harbour/g)).toHaveLength(500)
  expect(performance.now() - started).toBeLessThan(1_000)
})

test('lines that somebody typed stay lines where no style counts', () => {
  const html = renderMarkdownSync('Dear **all**\n  and `you`\n\n- Flour\n  Salt\n  - Milk\n\n> So\n> long', 'typed')
  // Styles and line breaks are taken out first, so only the tags and the blanks are compared.
  expect(html.replaceAll(' style="white-space: pre-wrap"', '').replaceAll('\n', '')).toBe(
    '<p>Dear <strong>all</strong><br>  and <code>you</code></p><ul><li><span>Flour<br>Salt</span><ul><li><span>Milk</span></li></ul></li></ul>' +
      '<blockquote><p>So<br>long</p></blockquote>',
  )
})
