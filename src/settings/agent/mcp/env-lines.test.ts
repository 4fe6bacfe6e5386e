import { expect, test } from 'vitest'
import { mergeEntries, readEnvLines } from './env-lines'

test('lines of a .env file replace the variables of the same name', () => {
  const text = 'FOO=bar\r\n# BAZ=no\n\nexport BAZ="a = b"\n=nothing\nplain\nEMPTY=\nFOO=\'last one\'\n'
  expect(
    mergeEntries(
      [
        { key: 'EMPTY', value: '1' },
        { key: 'KEPT', value: '2' },
      ],
      readEnvLines(text),
    ),
  ).toEqual([
    { key: 'EMPTY', value: '' },
    { key: 'KEPT', value: '2' },
    { key: 'FOO', value: 'last one' },
    { key: 'BAZ', value: 'a = b' },
  ])
})
