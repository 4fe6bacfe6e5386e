/*
 * Compares the English failure texts with the server's source code, read from disk as plain text.
 * The first test looks for texts whose code the server no longer names, the second for speech
 * codes without a text. The paths are relative, so the tests have to run from the root of the
 * repository.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { fileReasonStatus } from '../contract/files'
import { failure } from './en/failure'

test('what a text says of a failure, the server still refuses by that code', () => {
  // Test files are left out: a code that stands only there is not one the server refuses by.
  const files = readdirSync('server', { recursive: true, encoding: 'utf8' }).filter((name) => /(?<!test)\.ts$/.test(name))
  const sources = ['src/contract/git-changes.ts', ...files.map((name) => `server/${name}`)]
    .map((path) => readFileSync(path, 'utf8'))
    .join('\n')
  const codes = Object.keys(failure).map((key) => key.replace('failure.', ''))
  // A code is known when it stands in single quotes in the sources, or when it is a key of
  // `fileReasonStatus` once `file-` is taken off.
  const isKnown = (code: string) => sources.includes(`'${code}'`) || Object.hasOwn(fileReasonStatus, code.replace('file-', ''))
  expect(codes.filter((code) => !isKnown(code))).toEqual([])
})

test('whatever goes wrong with speech can be told in every language', () => {
  const files = readdirSync('server/voice', { recursive: true, encoding: 'utf8' }).filter((name) => /(?<!test)\.ts$/.test(name))
  const codes = files.flatMap((name) =>
    [...readFileSync(`server/voice/${name}`, 'utf8').matchAll(/\bcode: '([\w-]+)'/g)].map(([, code]) => code!),
  )
  // Without this, a pattern that matches nothing would give an empty list, and the next check
  // would pass.
  expect(codes).toContain('speech-unreachable')
  expect(codes.filter((code) => !Object.hasOwn(failure, `failure.${code}`))).toEqual([])
})

test('the server’s sentence for a stash in conflict is the one that windows know', () => {
  expect(readFileSync('server/git/history/merging.ts', 'utf8')).toContain(`'${failure['failure.stash-conflict']}'`)
})
