/*
 * Feeds remote addresses in scp-like, ssh, https and unusable forms to the link finder and
 * compares only the url; a null result reads as undefined here.
 */
import { expect, test } from 'vitest'
import { findRepositoryWebLink } from './repository-web-link'

const own = { provider: 'gitlab', instance: 'https://code.example:8443' } as const

test.each([
  ['git@github.com:owner/repo.git', 'https://github.com/owner/repo'],
  ['https://GitHub.com/owner/repo/', 'https://github.com/owner/repo'],
  ['https://github.com/owner/group/repo', undefined],
  ['ssh://git@gitlab.com:22/group/sub/repo.git', 'https://gitlab.com/group/sub/repo'],
  ['git@code.example:group/repo.git', 'https://code.example:8443/group/repo'],
  ['https://elsewhere.example/owner/repo', undefined],
  ['ftp://github.com/owner/repo', undefined],
  ['git@github.com:owner/..', undefined],
  ['/srv/github.com/owner/repo', undefined],
])('%s leads to %s', (address, url) => {
  expect(findRepositoryWebLink(address, [own])?.url).toBe(url)
})
