/*
 * Checks that folders in a space lead back to the project they copy, and that others come back
 * unchanged.
 */
import { expect, test } from 'vitest'
import { originalOfFolder } from './session-spaces'

const spaces = [{ id: 's-pier1', name: 'Pier', projectDirectory: '/home/ada/harbor', directory: '/spaces/s-pier1', isRunning: true }]

// `s-pier12` merely begins like `s-pier1`: ids must match whole, so that folder stays as it is.
test.each([
  ['/spaces/s-pier1', '/home/ada/harbor'],
  ['/spaces/s-pier1/boats', '/home/ada/harbor/boats'],
  ['/spaces/s-pier12', '/spaces/s-pier12'],
  ['/home/ada/harbor/boats', '/home/ada/harbor/boats'],
])('%s is a copy of %s', (directory, original) => expect(originalOfFolder(directory, { spaces })).toBe(original))
