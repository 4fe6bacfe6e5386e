/*
 * Pins down, as tables of input and expected text, how repository addresses are named, linked to
 * and shown.
 */
import { expect, test } from 'vitest'
import { githubFolderUrl, hideCredentials, repositoryDisplayName } from './repository-names'

// A folder after "owner/repository" is dropped from the short form but kept from an https address.
// A lone slash at the end fits neither, so that text stays as it is.
test.each([
  [' https://example.com/acme/skills.git ', 'acme/skills'],
  ['https://example.com/acme/skills/tree/main/office', 'acme/skills/tree/main/office'],
  ['git@example.com:acme/skills.GIT', 'acme/skills'],
  ['git@example.com', 'git@example.com'],
  ['acme/skills.git/office/x', 'acme/skills'],
  ['acme/skills/', 'acme/skills/'],
  ['http://example.com/acme/skills', 'http://example.com/acme/skills'],
  ['/srv/my skills', '/srv/my skills'],
])('%j is called %j', (source, name) => expect(repositoryDisplayName(source)).toBe(name))

// The host has to match as a whole, so one that merely begins with github.com gives null.
test.each([
  ['acme/skills', 'office/a b', 'https://github.com/acme/skills/tree/HEAD/office/a%20b'],
  ['https://github.com/acme/skills.git', '', 'https://github.com/acme/skills/tree/HEAD/'],
  ['git@github.com:acme/skills.git', 'x', 'https://github.com/acme/skills/tree/HEAD/x'],
  ['https://github.com.example.com/acme/skills', 'x', null],
  ['/srv/skills', 'x', null],
])('the folder of %j is read at the right address', (source, folder, url) => expect(githubFolderUrl(source, folder)).toBe(url))

// Everything up to the last @ before the first slash of the path goes, so a password may hold an @
// itself.
test.each([
  ['https://ada:p@ss@example.com/acme/skills', 'https://example.com/acme/skills'],
  ['https://example.com/@acme/skills', 'https://example.com/@acme/skills'],
  ['git@example.com:acme/skills', 'git@example.com:acme/skills'],
])('%j shows as %j', (source, shown) => expect(hideCredentials(source)).toBe(shown))
