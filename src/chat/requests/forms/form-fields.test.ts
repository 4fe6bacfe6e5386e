/*
 * Checks the rules for form fields as plain functions, without drawing anything: what counts as an
 * answer, which problem is found, which fields are asked for, and how a form reads as Markdown.
 * The two tables share `filled`, which builds a field and its state the way a form does at its
 * start.
 */
import { expect, test } from 'vitest'
import { findFieldProblem } from './field-checks'
import { createFormFieldStates, type FormField, formFieldAnswer, type FormFieldState, formToMarkdown, readForm } from './form-fields'

const options = [
  { value: 'a', label: 'A', description: 'First' },
  { value: 'b', label: 'B' },
]

/**
 * The given state is laid over the one that the field starts with, so an empty `state` tests the
 * default itself. The pair has the order of the parameters of both functions under test, and can
 * be spread into them.
 */
function filled(shape: object, state: Partial<FormFieldState>) {
  const field = { key: 'k', ...shape } as FormField
  return [field, { k: { ...createFormFieldStates([field]).k!, ...state } }] as const
}

// Some rows fix what is easily lost: a default outside the options is still the answer, text that
// was left behind doesn't count beside a chosen option, 0 is an answer, and a default that the
// user has cleared doesn't come back.
test.each<[object, Partial<FormFieldState>, unknown]>([
  [{ type: 'string', options, default: 'b' }, {}, 'b'],
  [{ type: 'string', options, default: 'c' }, {}, 'c'],
  [{ type: 'string', options }, { text: 'left behind', selected: ['a'] }, 'a'],
  [{ type: 'string' }, { text: '  ' }, undefined],
  [{ type: 'multiselect', options }, { selected: ['a'], text: ' x ', custom: true }, ['a', 'x']],
  [{ type: 'multiselect', options }, { text: 'x' }, undefined],
  [{ type: 'integer', default: 0 }, {}, 0],
  [{ type: 'integer', default: 3 }, { text: '' }, undefined],
  [{ type: 'integer' }, { text: '1e3' }, 1000],
  [{ type: 'number', default: 'Infinity' }, {}, undefined],
  [{ type: 'boolean' }, {}, false],
])('the answer of %j with %j is %j', (field, state, answer) => {
  expect(formFieldAnswer(...filled(field, state))).toEqual(answer)
})

// Rows that end in undefined must pass. Twenty-four "a" and a "!" don't fit "^(a+)+$", yet no
// problem is found, because a pattern whose group repeats isn't run at all.
test.each<[object, Partial<FormFieldState>, string | undefined]>([
  [{ type: 'string', required: true }, {}, 'required'],
  [{ type: 'string', format: 'email', minLength: 3 }, {}, undefined],
  [{ type: 'string', format: 'email' }, { text: 'nobody' }, 'email'],
  [{ type: 'string', format: 'uri' }, { text: 'example.com' }, 'uri'],
  [{ type: 'string', format: 'date' }, { text: '2023-02-30' }, 'date'],
  [{ type: 'string', format: 'date-time' }, { text: '2023-02-28T10:00:00+01:00' }, undefined],
  [{ type: 'string', pattern: '^\\d+$' }, { text: '1a' }, 'pattern'],
  [{ type: 'string', pattern: '^\\d+(\\.\\d+)?$' }, { text: '1.' }, 'pattern'],
  [{ type: 'string', pattern: '(' }, { text: 'a' }, undefined],
  [{ type: 'string', pattern: '^(a+)+$' }, { text: `${'a'.repeat(24)}!` }, undefined],
  [{ type: 'string', minLength: 2 }, { text: 'a' }, 'minLength'],
  [{ type: 'string', maxLength: 2 }, { text: 'abc' }, 'maxLength'],
  [{ type: 'integer' }, { text: '1.5' }, 'integer'],
  [{ type: 'number', minimum: 0, maximum: 'Infinity' }, { text: '-1' }, 'minimum'],
  [{ type: 'number', maximum: 5 }, { text: '5' }, undefined],
  [{ type: 'multiselect', options, minItems: 2 }, { selected: ['a'] }, 'minItems'],
  [{ type: 'multiselect', options, maxItems: 1 }, { selected: ['a', 'b'] }, 'maxItems'],
])('%j with %j has the problem %s', (field, state, problem) => {
  // The last part of the key is enough to tell problems apart: "chat.formCard.check.email" becomes
  // "email", and no problem stays undefined.
  expect(
    findFieldProblem(...filled(field, state))
      ?.key.split('.')
      .at(-1),
  ).toBe(problem)
})

test('a field that is not asked for neither shows nor answers, and neither does one that depends on it', () => {
  const fields: FormField[] = [
    { key: 'on', type: 'boolean' },
    { key: 'kind', type: 'string', default: 'x', when: [{ key: 'on', op: 'eq', value: true }] },
    { key: 'more', type: 'string', default: 'y', when: [{ key: 'kind', op: 'neq', value: 'z' }] },
    { key: 'source', type: 'string', default: 's', hidden: true },
  ]
  const states = createFormFieldStates(fields)
  // "kind" isn't asked for while "on" is false. "more" falls away with it, although "x" does
  // differ from "z": a condition on a field that isn't asked for never holds. The hidden "source"
  // doesn't show but still answers with its default.
  expect(readForm(fields, states)).toEqual({ shown: [fields[0]], answers: { on: false, source: 's' } })
  // With "on" ticked the whole chain comes back, and the defaults answer for it.
  expect(readForm(fields, { ...states, on: { ...states.on!, boolean: true } }).answers).toEqual({
    on: true,
    kind: 'x',
    more: 'y',
    source: 's',
  })
})

test('a form is copied as Markdown', () => {
  const fields: FormField[] = [
    { key: 'k', type: 'multiselect', title: 'Which?', description: ' Take any. ', options },
    { key: 'link', type: 'external', url: 'https://example.com' },
  ]
  // The blank form title gives no heading of its own, the description loses its outer blanks, and
  // the link without a title is headed by its key.
  expect(formToMarkdown({ id: 'f', sessionID: 's', title: ' ', fields })).toBe(
    '## Which?\n\nTake any.\n\n_Select all that apply._\n\n- **A** — First\n- **B**\n\n## link\n\n<https://example.com>',
  )
})
