/*
 * Pins down how typed and pasted paths are read, which repository addresses are found, how folders
 * are ranked and what a search of the archive returns. The path tables resolve against the home
 * folder `/home/ada`; the last test builds one archive and filters it in several ways. All input
 * is literal, so no folder is read from disk.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { buildArchive, filterArchive } from './archive-list'
import { findRemoteAddress, joinTypedPath, listFolderEntries, readTypedPath, unwrapPath } from './typed-path'

// A final "~", "." or ".." is taken as finished, as if a slash followed: `~/code/..` becomes
// `~/code/../`, which is `/home/ada` with an empty name.
test.each([
  ['~', '/home/ada', ''],
  ['~/code/har', '/home/ada/code', 'har'],
  ['code', '/home/ada', 'code'],
  ['~/code/..', '/home/ada', ''],
  ['~/.con', '/home/ada', '.con'],
  ['/', '/', ''],
  ['/srv', '/', 'srv'],
  ['C:\\work\\app', 'C:/work', 'app'],
])('%s looks into %s for "%s"', (text, folder, name) => {
  // The two parts are joined again as well. The expected value drops the folder's last slash
  // first, so "/" and "srv" give "/srv", not "//srv".
  const typed = readTypedPath(text, '/home/ada')
  expect([typed, joinTypedPath(typed)]).toEqual([{ folder, name }, name ? `${folder.replace(/\/$/, '')}/${name}` : folder])
})

// Quotes are removed only as a pair around something that begins like a path, so an open quote and
// the word "new" remain.
test.each([
  ['"C:\\code\\my app"', 'C:/code/my app'],
  ["~/code/'/srv/app' ", '/srv/app'],
  ['"~/code/app', '/home/ada/"~/code/app'],
  ['~/it’s "new"', '/home/ada/it’s "new"'],
  ['file:///srv/my%20app', '/srv/my app'],
  ['~/file:///C:/code/app', 'C:/code/app'],
  ['file://', '/home/ada/file:'],
])('%s, as it was copied, is the folder %s', (text, path) => {
  expect(joinTypedPath(readTypedPath(unwrapPath(text), '/home/ada'))).toBe(path)
})

// Host and two names must precede the part that is cut off, which is why `/tree/app` right behind
// the host stays.
test.each([
  ['https://code.example/team/app.git', 'https://code.example/team/app.git'],
  ['~/code/https://code.example/app', 'https://code.example/app'],
  ['~/code/git@code.example:team/app.git\n', 'git@code.example:team/app.git'],
  ['git clone --depth 1 "ssh://git@code.example:22/app.git" app', 'ssh://git@code.example:22/app.git'],
  ['https://code.example/team/app?tab=readme#start', 'https://code.example/team/app'],
  ['https://code.example/team/app/tree/main/src', 'https://code.example/team/app'],
  ['https://code.example/group/team/app/-/blob/main/a.txt', 'https://code.example/group/team/app'],
  ['https://code.example/tree/app', 'https://code.example/tree/app'],
  ['C:\\work\\ada@home', undefined],
  ['C:/code/ada@home', undefined],
  ['ada@home', undefined],
])('%j, written for a folder, has the address %s', (text, address) => expect(findRemoteAddress(text)).toBe(address))

// For "app", the exact name leads, then a name that begins with it in any case, then one that
// contains it.
test.each([
  ['', ['..', 'my-app', 'Apple', 'app', 'Cafe\u0301']],
  ['app', ['app', 'Apple', 'my-app']],
  ['.', ['.apps']],
  // As a keyboard writes it, while a Mac has put the accent after its letter.
  ['caf\u00e9', ['Cafe\u0301']],
])('folders offered for "%s"', (name, offered) => {
  const listed = ['.apps', 'my-app', 'Apple', 'app', 'Cafe\u0301', 'app.txt'].map((entry) => ({
    name: entry,
    path: `/a/${entry}`,
    isDirectory: entry !== 'app.txt',
  }))
  expect(listFolderEntries({ folder: '/a', name }, listed, false).map((entry) => entry.name)).toEqual(offered)
})

// `ses_D` has a parent, so it is missing from each result although it was archived last.
test('the archive holds root sessions, and a search looks beyond the chosen folder', () => {
  const session = (id: string, directory: string, archived: number, more = {}) => {
    return { id, title: id, directory, time: { archived }, ...more }
  }
  const archive = buildArchive([
    session('ses_A', '/a', 3),
    session('ses_B', '/b', 1, { title: 'About ses_a' }),
    session('ses_C', '/b/', 2),
    session('ses_D', '/a', 4, { parentID: 'ses_A' }),
  ] as SessionRecord[])
  const found = (search: string, directory: string | null) => filterArchive(archive, search, directory).map(({ id }) => id)
  expect(archive.groups.map(({ directory }) => directory)).toEqual(['/b', '/a'])
  // A search for a whole id finds that session alone, though the title of `ses_B` contains it too.
  expect([found('', null), found('', '/b'), found(' SES_a', '/b'), found('about', '/a'), found('', '/gone')]).toEqual([
    ['ses_A', 'ses_C', 'ses_B'],
    ['ses_C', 'ses_B'],
    ['ses_A'],
    ['ses_B'],
    [],
  ])
})
