/*
 * Fixes the border between requests that are carried out and sentences that merely resemble them,
 * by whether `findRequest` returns a function or null.
 */
import { expect, test } from 'vitest'
import { suggestions } from '../generate/generate-text'
import { findRequest } from './requests'

// The suggestions join the table, so one that fits no form fails here.
test.each<[string, boolean]>([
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
  ...suggestions.map((text) => [text, true] satisfies [string, boolean]),
])('%j is carried out: %s', (text, expected) => expect(findRequest(text) !== null).toBe(expected))
