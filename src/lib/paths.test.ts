import { describe, expect, it } from 'vitest'
import {
  changedFileBasename,
  containingDirectory,
  formatPathForDisplay,
  isAbsolutePath,
  isPathWithin,
  normalizeCandidatePath,
  normalizePath,
  parentDirectory,
  pathBaseName,
  relativePath,
  resolvePath,
  toFileUrl,
} from './paths'

type Case = [args: unknown[], expected: unknown]

const tables: [(...args: never[]) => unknown, Case[]][] = [
  [
    normalizePath,
    [
      [['  C:\\Users\\me\\  '], 'C:/Users/me'],
      [['/C:/x/y/'], 'C:/x/y'],
      [['\\\\srv\\share\\dir\\'], '//srv/share/dir'],
      [['//srv//share//'], '//srv/share'],
      [['/'], '/'],
      [['c:\\'], 'c:/'],
      [['a//b/'], 'a/b'],
      [['///'], ''],
      [['//'], ''],
      [['./a/../b'], './a/../b'],
      [[7], ''],
      [[null], ''],
      [['/C:'], '/C:'],
    ],
  ],
  [
    normalizeCandidatePath,
    [
      [[' '], null],
      [['/a/'], '/a'],
    ],
  ],
  [
    isAbsolutePath,
    [
      [['/a'], true],
      [['//srv/a'], true],
      [['c:\\a'], true],
      [['C:'], false],
      [['c:a'], false],
      [['a'], false],
    ],
  ],
  [
    resolvePath,
    [
      [['/home/u/proj', 'src/../lib/./x.txt'], '/home/u/proj/lib/x.txt'],
      [['C:\\work', '..\\..\\..\\x'], 'C:/x'],
      [['C:/work', '..'], 'C:/'],
      [['//srv/share', '../../..'], '//'],
      [['/', '../..'], '/'],
      [['proj', '../../x'], 'x'],
      [['', 'a/b'], 'a/b'],
      [['C:/w', 'D:/x'], 'D:/x'],
      [['/a', ''], '/a'],
    ],
  ],
  [
    isPathWithin,
    [
      [['/a/b', '/a'], true],
      [['/a', '/a/'], true],
      [['/ab', '/a'], false],
      [['C:/W/x', 'c:/w'], true],
      [['//SRV/a/b', '//srv/a'], true],
      [['/A/b', '/a'], false],
      [['/a', '/'], true],
      [['c:/a', 'C:/'], true],
      [['', '/'], false],
      [['/a', ''], false],
    ],
  ],
  [
    relativePath,
    [
      [['/a/b/c', '/a'], 'b/c'],
      [['/a', '/a/'], '.'],
      [['C:/W/X/y', 'c:/w'], 'X/y'],
      [['/x/y', '/a'], '/x/y'],
      [['/x/y', '/'], 'x/y'],
      [['', '/a'], ''],
      [['/a/', ''], '/a'],
    ],
  ],
  [
    containingDirectory,
    [
      [['/proj', '/proj/src/a.txt'], '/proj'],
      [['/proj', '/other/x/a.txt'], '/other/x'],
      [['', '/a.txt'], '/'],
      [['', 'C:/a.txt'], 'C:/'],
      [['/proj', 'a.txt'], '/proj'],
      [['', 'a.txt'], 'a.txt'],
      [['/proj', ''], '/proj'],
    ],
  ],
  [
    parentDirectory,
    [
      [['/a/b'], '/a'],
      [['/a'], '/'],
      [['/'], null],
      [['a'], null],
      [['C:/a'], 'C:/'],
      [['C:/'], null],
    ],
  ],
  [
    pathBaseName,
    [
      [['/a/b/'], 'b'],
      [['/'], '/'],
      [[''], '/'],
    ],
  ],
  [
    changedFileBasename,
    [
      [['a/b.txt'], 'b.txt'],
      [['a/b/'], 'b/'],
      [['a'], 'a'],
      [[''], ''],
      [['/'], '/'],
    ],
  ],
  [
    formatPathForDisplay,
    [
      [['/home/u/x', '/home/u/'], '~/x'],
      [['/home/u', '/home/u'], '~'],
      [['/home/user', '/home/u'], '/home/user'],
      [['/x', null], '/x'],
      [['/x', '/'], '/x'],
    ],
  ],
  [
    toFileUrl,
    [
      [['C:\\a b\\ü#.txt'], 'file:///C:/a%20b/%C3%BC%23.txt'],
      [['/a/c:/x'], 'file:///a/c%3A/x'],
      [['FILE://\\x'], 'FILE:///x'],
      [['/half \ud83d'], 'file:///half%20%EF%BF%BD'],
    ],
  ],
]

for (const [compute, cases] of tables) {
  describe(compute.name, () => {
    it.each(cases)('%j gives %j', (args, expected) => {
      expect(compute(...(args as never[]))).toEqual(expected)
    })
  })
}
