/*
 * Resolves every language name that Shiki bundles and lists those that fall back to plain text.
 */
import { createHighlighterCore } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'
import { bundledLanguages } from 'shiki/langs'
import { expect, test } from 'vitest'
import { resolveHighlightLanguage } from './highlight-languages'

test('every language that is known by name has its colours', async () => {
  // Forgiving, so that a pattern this engine can't translate is skipped and doesn't fail the
  // grammar.
  const highlighter = await createHighlighterCore({ engine: createJavaScriptRegexEngine({ forgiving: true }) })
  const names = Object.keys(bundledLanguages)
  // A grammar that can't be loaded resolves to `text`, so its name stays in the list.
  const plain = await Promise.all(names.map(async (name) => ((await resolveHighlightLanguage(highlighter, name)) === name ? [] : name)))
  expect(plain.flat()).toEqual([])
})
