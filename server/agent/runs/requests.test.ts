import { expect, test } from 'vitest'
import { findRequest } from './requests'

test.each([
  ['list files', true],
  ['Please list all files in src', true],
  ['read README.md', true],
  ['read "my notes.txt"', true],
  ['Read the letter and answer it', false],
  ['run npm test -- --watch', true],
  ['Run the tests', false],
  ['search for flour', true],
  ['Search for a way to make this quicker', false],
  ['What can you do?', false],
])('%j is carried out: %s', (text, expected) => expect(findRequest(text) !== null).toBe(expected))
