import { expect, test } from 'vitest'
import { isValidGitRemoteUrl, remoteDisplayUrl } from './git-network'

test.each([
  ['git@code.example:team/app.git', true],
  ['code.example:app', true],
  ['https://code.example/team/app.git', true],
  ['ssh://git@code.example:2222/team/app', true],
  ['ssh://-oProxyCommand=x@code.example/app', false],
  ['git@code.example:-upload-pack=x', false],
  ['-oProxyCommand@code.example:app', false],
  ['git@code.example:team//app', false],
  ['git@code.example:../app', false],
  ['ext::sh -c id', false],
  ['file:///etc/app', false],
  ['http://192.168.1.5:3000/me/app.git', true],
  ['git@code.example:/srv/git/app.git/', true],
  ['http://token@code.example/app', false],
  ['https://token@code.example/app', false],
  ['https://code.example/', false],
  ['https://code.example/a%0Ab', false],
  ['https://code.example/a\nb', false],
  ['https://code.example/app?', false],
])('%j as a remote: %s', (text, isValid) => expect(isValidGitRemoteUrl(text)).toBe(isValid))

test.each([
  [' https://me:secret@code.example/app ', 'https://code.example/app'],
  ['ssh://git:secret@code.example/app', 'ssh://git@code.example/app'],
  ['git@code.example:app', 'git@code.example:app'],
])('%j is shown as %s', (url, shown) => expect(remoteDisplayUrl(url)).toBe(shown))
