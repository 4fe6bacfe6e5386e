/*
 * Checks `titleOf` on pairs of a prompt and its expected title, from plain sentences to markup,
 * overlong text and no words.
 */
import { expect, test } from 'vitest'
import { titleOf } from './title'

// The fox sentence has a space right after its 60th character, so exactly 60 remain; 200 letters
// without a space are cut hard.
test.each([
  ['fix the login', 'Fix the login'],
  ['# Task\n\nmore', 'Task'],
  ['Please look at `src/main.ts` and **tell** me what it does. Then stop.', 'Please look at src/main.ts and tell me what it does'],
  ['```ts\nconst a = 1\n```\nWhat is this?', 'What is this?'],
  ['rename snake_case_name everywhere', 'Rename snake_case_name everywhere'],
  ['a'.repeat(200), 'A' + 'a'.repeat(59)],
  ['the quick brown fox jumps over the lazy dog and then goes on running', 'The quick brown fox jumps over the lazy dog and then goes on'],
  ['explain @packages/harbor/lamps.ts and @lab/lights', 'Explain lamps.ts and @lab/lights'],
  ['ändere die Überschrift', 'Ändere die Überschrift'],
  [' \n--- \n', null],
])('%j becomes %j', (prompt, title) => expect(titleOf(prompt)).toBe(title))
