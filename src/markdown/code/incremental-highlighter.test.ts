/*
 * Runs the incremental highlighter with a fake renderer that records each piece of code it is
 * handed, so a test sees what was rendered anew and what came from kept lines. A call renders the
 * newly completed lines first, if there are any, and then the last line. Lineages stay in the
 * highlighter between calls, so the order of calls within a test matters, and each test starts a
 * highlighter of its own.
 */
import type { GrammarState } from 'shiki/core'
import { expect, test } from 'vitest'
import { splitHighlightedHtml } from './highlighted-lines'
import { createIncrementalHighlighter } from './incremental-highlighter'

/** Writes down what it is given. Its "grammar state" is all the code so far. */
function startHighlighter(options: { maxLineages?: number; maxLineageChars?: number } = {}) {
  const rendered: string[] = []
  const incremental = createIncrementalHighlighter({
    ...options,
    render(code, lang, grammarState) {
      rendered.push(code)
      // There is no code element in this answer, so it can't be split into lines and the new lines
      // are refused.
      if (code.includes('broken')) return { html: 'nothing known', grammarState }
      const before = (grammarState as unknown as string | undefined) ?? ''
      // Languages that need a grammar can't be continued without a state, and 'stateless' is not
      // among the plain names that can.
      const state = lang === 'stateless' ? undefined : (`${before}${code};` as unknown as GrammarState)
      return { html: `<pre><code class="a">${code}</code></pre>`, grammarState: state }
    },
  })
  const renderedFor = (code: string, lang = 'js') => {
    rendered.length = 0
    const html = incremental.highlight(code, lang)
    // A copy, because the next call empties the same array.
    return { html, rendered: [...rendered] }
  }
  return { ...incremental, renderedFor }
}

test('only lines that are new, and the last one, are highlighted', () => {
  const { renderedFor } = startHighlighter()
  expect(renderedFor('one').rendered).toEqual(['one'])
  // 'one' had no line end yet, so nothing of it was kept. The complete lines go in without their
  // final newline, then the unfinished 'th'.
  expect(renderedFor('one\ntwo\nth').rendered).toEqual(['one\ntwo', 'th'])
  expect(renderedFor('one\ntwo\nthree').rendered).toEqual(['three'])
  // After a final newline the last line is empty, and it is rendered all the same.
  expect(renderedFor('one\ntwo\nthree\n')).toEqual({ html: '<pre><code class="a">one\ntwo\nthree\n</code></pre>', rendered: ['three', ''] })
  expect(renderedFor('one\ntwo\nthree\n', 'ts').rendered).toEqual(['one\ntwo\nthree', ''])
  // The kept text starts with 'one\ntwo', so it is no prefix of this one, and the shared first
  // line is rendered again.
  expect(renderedFor('one\nother\n').rendered).toEqual(['one\nother', ''])
})

test('the text that was not continued for the longest time is forgotten first', () => {
  const { renderedFor } = startHighlighter({ maxLineages: 2 })
  renderedFor('a\n')
  renderedFor('b\n')
  // Moves 'a' to the front, so that 'c' pushes out 'b' though 'b' came later.
  renderedFor('a\n')
  renderedFor('c\n')
  expect(renderedFor('a\n2').rendered).toEqual(['2'])
  expect(renderedFor('b\n2').rendered).toEqual(['b', '2'])
})

test('what can’t be continued gets no answer, and the next text does', () => {
  const { renderedFor, highlightLines } = startHighlighter({ maxLineageChars: 40 })
  expect(renderedFor('a\n', 'ansi').html).toBeNull()
  expect(renderedFor('a\n', 'stateless').html).toBeNull()
  expect(renderedFor('a'.repeat(41)).html).toBeNull()
  renderedFor('a\nb')
  expect(renderedFor('a\nbroken\n').html).toBeNull()
  // The refused 'broken' line left the lineage at 'a\n', so only 'b' and 'c' are rendered.
  expect(renderedFor('a\nb\nc').rendered).toEqual(['b', 'c'])
  expect(highlightLines('a\nb\nc\nd', 'js', 3)).toMatchObject({ lines: ['d'] })
  expect(highlightLines('a\nb\nc\nd', 'js', 1)).toMatchObject({ lines: ['b', 'c', 'd'] })
})

// In turn: no tags at all, no closing tag, a closing tag that comes before the opening one, and no
// code element.
test.each(['', '<code>', '</code>x<code>', '<pre>a</pre>'])('"%s" is no highlighted code', (html) => {
  expect(splitHighlightedHtml(html)).toBeNull()
})
