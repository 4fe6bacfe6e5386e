import { expect, test } from 'vitest'
import { githubInstance, gitlabInstance } from '../../src/contract/source-control'
import { hostedRepositoryAt } from './hosted-repositories'

const instances = [githubInstance, gitlabInstance, { provider: 'gitlab', instance: 'https://code.example.org:8443' } as const]

test.each([
  ['https://github.com/harbor/quay.git', 'github.com harbor quay'],
  ['https://www.github.com/harbor/quay/', 'github.com harbor quay'],
  ['git@github.com:harbor/quay.git', 'github.com harbor quay'],
  ['ssh://git@ssh.github.com:443/harbor/quay.git', 'github.com harbor quay'],
  ['https://github.com/harbor', null],
  ['https://github.com/harbor/quay/tree', null],
  ['git@gitlab.com:tools/platform/beacon.git', 'https://gitlab.com tools/platform beacon'],
  ['https://code.example.org:8443/tools/beacon', 'https://code.example.org:8443 tools beacon'],
  ['ssh://git@code.example.org:2222/tools/beacon', 'https://code.example.org:8443 tools beacon'],
  ['https://code.example.org/tools/beacon', null],
  ['https://github.com.example.org/harbor/quay', null],
  ['/srv/git/harbor/quay.git', null],
  ['git@github.com:../quay', null],
  ['git@gitlab.com:tools/../beacon.git', null],
])('behind %s lies %j', (address, expected) => {
  const found = hostedRepositoryAt(address, instances)
  expect(found && [found.instance, found.owner, found.repo].join(' ')).toBe(expected)
})
