/*
 * Reads prompts against one fixed set of agents, skills and picked paths, and compares the files,
 * skills and agent that come out.
 */
import { expect, test } from 'vitest'
import { readPromptNotation } from './read-notation'

const known = {
  agents: [
    { name: 'plan', mode: 'primary' },
    { name: 'explore', mode: 'subagent' },
  ],
  skills: ['css', 'ship'],
  // "ship" is a skill and a command at once, so "/ship" below stays the command and yields no
  // skill.
  isCommand: (name: string) => name === 'ship',
  folder: '/code',
  pickedPaths: ['my notes.md', '/etc/hosts.txt'],
}

test('each mentioned file counts once; outside of the folder only one that the user picked', () => {
  const { files } = readPromptNotation('@plan: @src/a.ts, @my notes.md, @src/a.ts, @../secret.env and @/etc/hosts.txt', known)
  expect(files).toEqual([
    { path: '/code/src/a.ts', isPicked: false },
    { path: '/code/my notes.md', isPicked: true },
    { path: '/etc/hosts.txt', isPicked: true },
  ])
})

test.each([
  ['/css the page', ['css']],
  ['/ship it with $css and $css', ['css']],
  ['see /css', []],
  ['/unknown $unknown', []],
])('the skills of "%s" are %j', (text, skills) => {
  expect(readPromptNotation(text, known).skills).toEqual(skills)
})

test('only an agent that works for others can be called in', () => {
  expect(readPromptNotation('@plan asks @explore', known).agent).toBe('explore')
})
