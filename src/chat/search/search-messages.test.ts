/*
 * Checks that Markdown signs vanish from snippets while lookalikes stay.
 */
import { expect, test } from 'vitest'
import { removeMarkdownSigns } from './search-messages'

// The first row's control characters must survive, though signs directly around them go.
test.each([
  ['**\u0002Cause\u0003:** the `retry` in [upload.ts](src/upload.ts)', '\u0002Cause\u0003: the retry in upload.ts'],
  ['## What _changed_\n- ~~old~~ *new*', 'What changed\nold new'],
  // No signs of Markdown, though they look like some.
  ['src/**/*.ts, snake_case_name, 2 * 3 * 4 and a[0](1', 'src/**/*.ts, snake_case_name, 2 * 3 * 4 and a[0](1'],
])('shows %j without its signs', (snippet, shown) => expect(removeMarkdownSigns(snippet)).toBe(shown))
