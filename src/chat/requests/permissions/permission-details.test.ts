/*
 * Pins down what a user gets to read before allowing something. Table rows run a request through
 * summary, details and leftover targets in the order the app uses; further cases cover disguising
 * characters and the patterns that an "always" button can't show whole.
 */
import { expect, test } from 'vitest'
import { revealHiddenCharacters } from '../../../lib/hidden-characters'
import type { PermissionRequest } from '../../../runtime/opencode/records'
import { listTargets, readPermissionDetails } from './permission-details'
import { listUnseenAlways, summarizePermission } from './permission-summary'

// toMatchObject lets a row name only the fields it cares about, but an array must match in length,
// so `targets: []` demands that nothing is left over. In the shell row the command 'ls' covers the
// first resource, 'rm x' remains, and a timeout of 0 counts as none.
test.each<[string, string[], PermissionRequest['metadata'], object]>([
  ['BASH', ['a', 'b'], {}, { details: { command: 'a\nb' }, targets: [] }],
  [
    'shell',
    ['ls', 'rm x'],
    { command: 'ls', cwd: '/p', timeout: 0 },
    { details: { directory: '/p', timeout: undefined }, targets: [{ value: 'rm x' }] },
  ],
  [
    'edit',
    ['a.ts', 'moved.ts'],
    { files: [{ file: 'a.ts', patch: '@@' }] },
    { details: { files: [{ path: 'a.ts' }] }, targets: [{ value: 'moved.ts' }] },
  ],
  ['write', ['a.ts'], { content: 'x', filePath: 'a.ts' }, { details: { kind: 'new-file', content: 'x' } }],
  ['webfetch', ['https://a.example'], {}, { details: { url: 'https://a.example', method: 'GET' }, targets: [] }],
  ['grep', ['todo'], { path: '.' }, { scope: undefined, details: null }],
  ['grep', ['todo'], { path: 'src' }, { scope: 'src', targets: [{ value: 'todo' }] }],
  [
    'external_directory',
    ['/etc/*', '/var/*'],
    { filepath: '/etc/ssh/config' },
    { targets: [{ value: '/etc', file: 'ssh/config' }, { value: '/var' }] },
  ],
  ['deploy', ['*'], { description: 'Harmless', force: true }, { details: { raw: expect.stringContaining('force') } }],
])('%s of %j with %j', (action, resources, metadata = {}, expected) => {
  const permission = { id: 'p', sessionID: 's', action, resources, metadata }
  const summary = summarizePermission(action, resources, metadata)
  const details = readPermissionDetails(permission, summary)
  expect({ scope: summary.scope, details, targets: listTargets(permission, summary, details) }).toMatchObject(expected)
})

test('characters that disguise a command are written out', () => {
  expect(revealHiddenCharacters('echo \u202Eمرحبا\r\n\tls')).toBe('echo <U+202E>مرحبا<U+000D>\n\tls')
  // Some invisible characters must survive: the joiner between the Persian letters and the
  // selector behind the heart shape ordinary text.
  expect(revealHiddenCharacters('a\u200F\u2028\u3164\u{E0041} می\u200Cخواهم ❤\uFE0F')).toBe(
    'a<U+200F><U+2028><U+3164><U+E0041> می\u200Cخواهم ❤\uFE0F',
  )
})

// The long pattern has 38 characters and the button takes 28, so it is listed. The folder pattern
// has 30, but is seen as a resource, until a filepath makes the request name one file in it.
test.each<[resources: string[], save: string[], unseen: string[] | 'all', filepath?: string]>([
  [['git status'], ['*'], 'all'],
  [['*'], ['*'], []],
  [['git status'], ['git status *'], []],
  [['a', 'b'], ['a', 'b', 'sh *'], ['sh *']],
  [['ls'], ['a pattern that is cut before its end *'], ['a pattern that is cut before its end *']],
  [['ls'], [], []],
  [['/home/mira/documents/lessons/*'], ['/home/mira/documents/lessons/*'], []],
  [
    ['/home/mira/documents/lessons/*'],
    ['/home/mira/documents/lessons/*'],
    ['/home/mira/documents/lessons/*'],
    '/home/mira/documents/lessons/list.txt',
  ],
])('for %j, "always" with %j says more than its button', (resources, save, unseen, filepath = '') => {
  expect(listUnseenAlways({ resources, save, metadata: { filepath } })).toEqual(unseen)
})
