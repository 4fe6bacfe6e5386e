/*
 * These cases pin down how `readFormAnswer` treats one small form: which fields it keeps, what it
 * converts and how it words each refusal. Each row gives an answer and what should come back,
 * either the cleaned answer or the text of the problem.
 */
import type { FormAnswer } from '@opencode/client'
import { expect, test } from 'vitest'
import type { FormRequestField } from '../kernel'
import { readFormAnswer } from './form-answer'

/**
 * `count` hangs on `kind` and `sure` on `tags`, so their order matters. Without `tags`, the "neq"
 * condition on `sure` does not hold either, which is why the first case gets no `sure: false`.
 */
const fields: FormRequestField[] = [
  {
    key: 'kind',
    type: 'string',
    required: true,
    options: [
      { value: 'a', label: 'A' },
      { value: 'b', label: 'B' },
    ],
  },
  { key: 'count', type: 'integer', minimum: 1, maximum: 9, when: [{ key: 'kind', op: 'eq', value: 'b' }], required: true },
  { key: 'tags', type: 'multiselect', custom: true, options: [{ value: 'x', label: 'X' }], maxItems: 2 },
  { key: 'sure', type: 'boolean', default: false, when: [{ key: 'tags', op: 'neq', value: 'x' }] },
]

test.each<[string, FormAnswer, FormAnswer | string]>([
  ['a field that does not show is neither needed nor kept', { kind: 'a', count: 3 }, { kind: 'a' }],
  ['numbers come as typed', { kind: 'b', count: ' 4 ' }, { kind: 'b', count: 4 }],
  ['defaults fill in', { kind: 'a', tags: ['own'] }, { kind: 'a', tags: ['own'], sure: false }],
  ['missing answer', {}, '"kind" needs an answer.'],
  ['foreign choice', { kind: 'c' }, '"kind" has no such choice.'],
  ['not a whole number', { kind: 'b', count: 1.5 }, '"count" needs a whole number.'],
  ['text instead of a number', { kind: 'b', count: 'many' }, '"count" needs a number.'],
  ['too large', { kind: 'b', count: 10 }, '"count" must be at most 9.'],
  ['too many', { kind: 'a', tags: ['1', '2', '3'] }, '"tags" takes at most 2 choices.'],
])('%s', (_name, given, expected) => {
  // An answer is an object and a problem a string, so one expected column serves both outcomes.
  const result = readFormAnswer(fields, given)
  expect(result.ok ? result.answer : result.problem).toEqual(expected)
})
