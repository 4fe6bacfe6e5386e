/*
 * Compares addresses before and after their secret parameters are covered.
 */
import { expect, test } from 'vitest'
import { redactUrlSecrets } from './redact-secrets'

// Setting a parameter drops its repetitions, so "token=3" vanishes. Where no name matches, nothing
// is set and the space becomes "%20".
test.each([
  ['https://a.io/x?token=1&page=2&token=3', 'https://a.io/x?token=%5BREDACTED%5D&page=2'],
  [
    'https://a.io/?API-Key=1&client_secret=2&idtoken=3',
    'https://a.io/?API-Key=%5BREDACTED%5D&client_secret=%5BREDACTED%5D&idtoken=%5BREDACTED%5D',
  ],
  ['https://a.io/?x-auth-token=1&mytoken=a b', 'https://a.io/?x-auth-token=1&mytoken=a%20b'],
  ['/relative?token=1', '/relative?token=1'],
])('%s is shown as %s', (url, shown) => {
  expect(redactUrlSecrets(url)).toBe(shown)
})
