import { expect, test } from 'vitest'
import { summarizeMarkdown } from './markdown-summary'

test.each([
  ['# Bread\n\n- Some *salt*, **more** _water_ (*cold*)', 'Bread Some salt, more water (cold)'],
  ['Look into src/*/test/*.ts and __init__ for some_long_name', 'Look into src/*/test/*.ts and __init__ for some_long_name'],
])('the marks of %j go, names stay', (text, summary) => expect(summarizeMarkdown(text)).toBe(summary))
