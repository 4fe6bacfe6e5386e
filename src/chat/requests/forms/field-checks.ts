/*
 * Finds the first thing wrong with the answer to one field, and names it by a translation key with
 * the limit that was missed, if there is one. Null means that nothing is in the way. What can't be
 * judged here, such as an unknown format or an unreadable pattern, passes.
 */
import { z } from 'zod'
import type { TranslationKey } from '../../../i18n/translate'
import { finiteNumber, type FormField, formFieldAnswer, type FormFieldStates, stateOf } from './form-fields'

/** What is wrong with an answer, as a text for the user. */
export type FieldProblem = { key: TranslationKey; limit?: number }

const formats = {
  email: (text: string) => /^[^\s@]+@[^\s@]+$/.test(text),
  uri: (text: string) => URL.canParse(text),
  date: (text: string) => z.iso.date().safeParse(text).success,
  'date-time': (text: string) => z.iso.datetime({ offset: true, local: true }).safeParse(text).success,
}

export function findFieldProblem(field: FormField, states: FormFieldStates): FieldProblem | null {
  if (field.type === 'external' || field.type === 'boolean') return null
  const own = stateOf(states, field.key)
  // Whoever ticks "other" and leaves it blank gets told so even where the field is optional. This
  // must come before the general check for a missing answer, which would let an optional field
  // through.
  if (own.custom && !own.text.trim()) return { key: 'chat.formCard.check.own' }
  const answer = formFieldAnswer(field, states)
  // An optional field without an answer ends here, so a `minLength` of 3 doesn't complain about an
  // empty text.
  if (answer === undefined) return field.required ? { key: 'chat.formCard.check.required' } : null
  if (field.type === 'multiselect') {
    const { length } = answer as string[]
    return outside(length, field.minItems, field.maxItems, 'chat.formCard.check.minItems', 'chat.formCard.check.maxItems')
  }
  if (field.type !== 'string') {
    if (field.type === 'integer' && !Number.isInteger(answer)) return { key: 'chat.formCard.check.integer' }
    const [least, most] = [finiteNumber(field.minimum), finiteNumber(field.maximum)]
    return outside(Number(answer), least, most, 'chat.formCard.check.minimum', 'chat.formCard.check.maximum')
  }
  const text = String(answer)
  // `Object.hasOwn` keeps a format such as "toString" from finding an inherited method.
  if (field.format && Object.hasOwn(formats, field.format) && !formats[field.format](text)) {
    return { key: `chat.formCard.check.${field.format}` }
  }
  if (field.pattern && !fitsPattern(text, field.pattern)) return { key: 'chat.formCard.check.pattern' }
  return outside(text.length, field.minLength, field.maxLength, 'chat.formCard.check.minLength', 'chat.formCard.check.maxLength')
}

/**
 * Both limits are themselves allowed: 5 passes a maximum of 5. An undefined limit takes its
 * default, and so never fails.
 */
function outside(
  value: number,
  least = -Infinity,
  most = Infinity,
  tooSmall: TranslationKey,
  tooLarge: TranslationKey,
): FieldProblem | null {
  if (value < least) return { key: tooSmall, limit: least }
  return value > most ? { key: tooLarge, limit: most } : null
}

/** A pattern that can't be read here, or may take for ever, is left to the agent. */
function fitsPattern(text: string, pattern: string): boolean {
  // `new RegExp` throws on a pattern such as "(", and the answer then counts as fitting.
  try {
    return !isQuick(text, pattern) || new RegExp(pattern, 'u').test(text)
  } catch {
    return true
  }
}

/** Where a group repeats, as in "(a+)+$", or much else does, each further letter can double the time, and the window hangs. */
function isQuick(text: string, pattern: string): boolean {
  // "^\d+(\.\d+)?$" has three repetitions and no group followed by "*", "+" or "{", so it is
  // tried. "^(a+)+$" has only two, but its group repeats, so it is not.
  const repetitions = pattern.match(/[*+?{]/g) ?? []
  return text.length <= 100 && repetitions.length <= 4 && !/\)[*+{]/.test(pattern)
}
