/*
 * Runs listClosingLines over a table of linked work, each row with the lines expected for one
 * target repository.
 */
import { expect, test } from 'vitest'
import type { LinkedWork } from '../../contract/sessions'
import { listClosingLines } from './write-pull-text'

const target = { provider: 'github', instance: 'github.com', accountId: '1', owner: 'ada', repo: 'quay' } as const
/**
 * `more` overrides the entry and `place` its item, so `{ owner: 'harbor' }` moves issue 5 to
 * another repository, and an `isBeginning` of undefined undoes the default.
 */
const issue = (number: number, more: object = {}, place: object = {}): LinkedWork => {
  const item = { ...target, kind: 'issue' as const, number, ...place }
  return { kind: 'issue', label: `#${number}`, title: 'Lamp', messageID: 'msg_1', isBeginning: true, item, ...more }
}
/**
 * Has no `isBeginning`: the empty message id alone lets it through, and its label is used without
 * any item.
 */
const linear: LinkedWork = { kind: 'linear', label: 'ENG-3', title: 'Lamp', messageID: '', item: undefined }

test.each<[string, LinkedWork[], string[]]>([
  ['began with one', [issue(5)], ['Closes #5']],
  ['read another one later', [issue(5), issue(6, { isBeginning: undefined })], ['Closes #5']],
  ['began with several', [issue(5), linear], ['Refs #5', 'Refs ENG-3']],
  ['was begun for one of the original', [issue(5, {}, { owner: 'harbor' })], ['Closes harbor/quay#5']],
  ['was about one of another host', [issue(5, {}, { provider: 'gitlab', instance: 'https://gitlab.com' })], []],
  ['looked at a pull request', [issue(5, { kind: 'pull' })], []],
])('what a pull request says of issues whose chat %s', (_name, works, expected) => {
  expect(listClosingLines(works, target)).toEqual(expected)
})
