import { expect, test } from 'vitest'
import { renderMarkdownNow } from './markdown-html'

test.each([
  ['emphasis', 'escape', `${'*a '.repeat(2_000)}<b>${' c*'.repeat(2_000)}`],
  ['quotes', 'sanitize', `${'>'.repeat(5_000)} <b>`],
] as const)('%s nested too deeply for the parser shows as it was written', (_name, rawHtml, text) => {
  const [block] = renderMarkdownNow(text, { streaming: false, imageMode: 'local', rawHtml })
  expect(block?.html).toBe(`<p>${text.replaceAll('>', '&gt;').replaceAll('<', '&lt;')}</p>`)
})
