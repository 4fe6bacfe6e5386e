/*
 * Runs findHostPicture over a table of places and sources, and expects either the full address or
 * null. No picture is loaded.
 */
import { expect, test } from 'vitest'
import type { SourceControlContext } from '../../contract/source-control'
import { findHostPicture } from './host-pictures'

const github: SourceControlContext = { provider: 'github', instance: 'github.com', accountId: '1', owner: 'harbor', repo: 'quay' }
/**
 * The owner holds a slash, as with nested groups, and has to come through whole in the address of
 * an upload.
 */
const gitlab: SourceControlContext = {
  provider: 'gitlab',
  instance: 'https://code.example.org',
  accountId: '1',
  owner: 'tools/lights',
  repo: 'beacon',
}
const linear = { provider: 'linear' as const, workspaceId: 'north' }

// "evilgithubusercontent.com" fails because the pattern wants a dot or the start before the name.
// The last row shows that GitHub's store counts for GitHub only.
test.each([
  [github, 'https://github.com/user-attachments/assets/1', 'https://github.com/user-attachments/assets/1'],
  [github, 'https://private-user-images.githubusercontent.com/1.png', 'https://private-user-images.githubusercontent.com/1.png'],
  [github, 'https://evilgithubusercontent.com/1.png', null],
  [github, 'https://example.org/1.png', null],
  [github, '/uploads/1/lamp.png', null],
  [gitlab, '/uploads/1/lamp.png', 'https://code.example.org/tools/lights/beacon/uploads/1/lamp.png'],
  [linear, 'https://uploads.linear.app/1/lamp', 'https://uploads.linear.app/1/lamp'],
  [linear, 'https://linear.app.example.org/1/lamp', null],
  [gitlab, 'https://x.githubusercontent.com/1.png', null],
])('pictures are loaded from the host itself and from nowhere else: %o %s', (place, source, expected) => {
  expect(findHostPicture(source, place)).toBe(expected)
})
