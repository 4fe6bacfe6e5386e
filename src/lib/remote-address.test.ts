/*
 * Checks which git addresses lead to an ssh destination, and that web addresses, local paths and
 * hosts or users that ssh or a shell could misread give null.
 */
import { expect, test } from 'vitest'
import { sshDestinationOf } from './remote-address'

// "C:\app" is no host named "C", as the short form wants at least two characters before the colon.
test.each([
  ['git@code.example:team/app.git', { host: 'code.example', user: 'git' }],
  ['studio:app', { host: 'studio' }],
  ['ssh://git@code.example:2222/team/app', { host: 'code.example', user: 'git', port: '2222' }],
  ['ssh://[::1]:22/app', { host: '::1', port: '22' }],
  ['https://code.example/team/app', null],
  ['/srv/git/app.git', null],
  ['C:\\app', null],
  ['ssh://-oProxyCommand=x/app', null],
  ['ssh://$(id)/app', null],
  ['-l@code.example:app', null],
])('%s is reached over ssh at %j', (address, destination) => expect(sshDestinationOf(address)).toEqual(destination))
