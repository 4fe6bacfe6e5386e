/*
 * Fields are taken in their listed order, and each accepted value goes into a new answer that the
 * conditions of later fields are checked against. The first problem ends the reading, so a caller
 * gets either a complete answer or one message, never a partial result.
 */
import type { FormAnswer, FormValue, FormWhen } from '@opencode/client'
import type { FormRequestField } from '../kernel'

type Result = { ok: true; answer: FormAnswer } | { ok: false; problem: string }

/**
 * Checks an answer against the fields of its form. Fields that do not show are dropped, and numbers may come as the
 * text that was typed.
 */
export function readFormAnswer(fields: FormRequestField[], given: FormAnswer): Result {
  // Only keys of known fields are ever copied, so extra keys in `given` vanish. A condition sees
  // only what is in here already, so a field must come after those it depends on.
  const answer: FormAnswer = {}
  for (const field of fields) {
    if (field.type === 'external' || !(field.when ?? []).every((condition) => holds(condition, answer))) continue
    // The default stands in for a missing answer only. An empty text or list that was given stays
    // empty and counts as blank below.
    const raw = given[field.key] ?? field.default
    const title = field.title ?? field.key
    if (isBlank(raw)) {
      if (field.required) return { ok: false, problem: `"${title}" needs an answer.` }
      continue
    }
    const read = readValue(field, raw as FormValue)
    // A list is an object too, but has no `problem` key, so the choices of a multiselect pass this
    // check.
    if (typeof read === 'object' && 'problem' in read) return { ok: false, problem: `"${title}" ${read.problem}` }
    answer[field.key] = read
  }
  return { ok: true, answer }
}

/**
 * `false` and 0 are answers, not blanks.
 */
function isBlank(value: FormValue | undefined): boolean {
  return value === undefined || value === '' || (Array.isArray(value) && value.length === 0)
}

/** A condition on a field without an answer never holds. */
function holds({ key, op, value }: FormWhen, answer: FormAnswer): boolean {
  const current = answer[key]
  if (current === undefined) return false
  // For a list, "eq" means that it contains the value, compared as text, and "neq" that it does
  // not. Other values must match in type as well: 1 does not equal "1".
  const equal = Array.isArray(current) ? current.includes(String(value)) : current === value
  return op === 'eq' ? equal : !equal
}

type Field = Exclude<FormRequestField, { type: 'external' }>

function readValue(field: Field, value: FormValue): FormValue | { problem: string } {
  switch (field.type) {
    case 'boolean':
      return typeof value === 'boolean' ? value : { problem: 'is a yes or no question.' }
    case 'number':
    case 'integer': {
      // " 4 " becomes 4, while "many" becomes NaN and is refused by the next check.
      const number = typeof value === 'string' ? Number(value.trim()) : value
      if (typeof number !== 'number' || !Number.isFinite(number)) return { problem: 'needs a number.' }
      if (field.type === 'integer' && !Number.isInteger(number)) return { problem: 'needs a whole number.' }
      // Both limits are inclusive: with a maximum of 9, 9 passes and 10 does not.
      if (typeof field.minimum === 'number' && number < field.minimum) return { problem: `must be at least ${field.minimum}.` }
      if (typeof field.maximum === 'number' && number > field.maximum) return { problem: `must be at most ${field.maximum}.` }
      return number
    }
    case 'multiselect': {
      if (!Array.isArray(value)) return { problem: 'takes a list of choices.' }
      if (!field.custom && value.some((entry) => !isOption(field.options, entry))) return { problem: 'has no such choice.' }
      // An empty list never gets here, so an optional field may be left empty in spite of its
      // minimum.
      if (field.minItems !== undefined && value.length < field.minItems) return { problem: `needs at least ${field.minItems} choices.` }
      if (field.maxItems !== undefined && value.length > field.maxItems) return { problem: `takes at most ${field.maxItems} choices.` }
      return value
    }
    case 'string': {
      if (typeof value !== 'string') return { problem: 'needs a text.' }
      // An empty list of options restricts nothing.
      if (field.options?.length && !field.custom && !isOption(field.options, value)) return { problem: 'has no such choice.' }
      if (field.minLength !== undefined && value.length < field.minLength)
        return { problem: `needs at least ${field.minLength} characters.` }
      if (field.maxLength !== undefined && value.length > field.maxLength)
        return { problem: `takes at most ${field.maxLength} characters.` }
      return value
    }
  }
}

function isOption(options: { value: string }[], value: string): boolean {
  return options.some((option) => option.value === value)
}
