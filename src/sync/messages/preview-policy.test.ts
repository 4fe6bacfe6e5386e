/*
 * Checks the text of the preview policy, by single directives and by comparing whole policies.
 */
import { expect, test } from 'vitest'
import { buildPreviewCsp } from './preview-policy'

const directive = (policy: string, name: string) => policy.split('; ').find((one) => one.startsWith(`${name} `))

test('a page reaches only what it is allowed, in the directives that are for it', () => {
  expect(directive(buildPreviewCsp(), 'connect-src')).toBe("connect-src 'none'")
  const policy = buildPreviewCsp('https://api.test', ['https://cdn.test'])
  expect(directive(policy, 'connect-src')).toBe('connect-src https://api.test https://cdn.test')
  expect(directive(policy, 'img-src')).toBe("img-src 'self' data: blob: https://cdn.test")
  expect(directive(policy, 'script-src')).not.toContain('cdn.test')
})

test.each([
  'https://a.test; script-src *', 'https://a.test *', 'https://a.test,default-src *',
])('a source can\'t add rules of its own: %s', (source) => {
  // The source goes in both as origin and as extra. Since both are dropped, the result equals the
  // policy built without arguments, with connect-src at 'none'.
  expect(buildPreviewCsp(source, [source])).toBe(buildPreviewCsp())
})
