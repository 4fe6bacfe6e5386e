/*
 * A title holding raw tags goes through `escapeAttributes`, and the result through the
 * highlighter, which searches the markup as text. The second step must change nothing: once
 * escaped, the title holds no code block to be found.
 */
import { expect, test } from 'vitest'
import { escapeAttributes } from './escape-html'
import { highlightCodeBlocksInHtml } from '../code/highlight-code-blocks'

test('code in the title of a link stays a title, also where the browser wrote it without escapes', async () => {
  const written = '<p>a "b"=c <a href="https://x.test" title="<pre><code>a</code></pre><img src=x onerror=run()>">&lt;d&gt;</a></p>'
  const title = '&lt;pre&gt;&lt;code&gt;a&lt;/code&gt;&lt;/pre&gt;&lt;img src=x onerror=run()&gt;'
  const escaped = `<p>a "b"=c <a href="https://x.test" title="${title}">&lt;d&gt;</a></p>`
  expect(escapeAttributes(written)).toBe(escaped)
  expect(await highlightCodeBlocksInHtml(escaped)).toBe(escaped)
})
