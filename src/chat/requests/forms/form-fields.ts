/*
 * Turns the fields of a form into editable state, and that state back into an answer. The states
 * lie in a record by field key, which starts from the defaults of the fields. `readForm` then
 * walks the fields in their order, so a condition can only see answers that come before it.
 * Nothing here changes what it is given: edited states come in from the caller with each call.
 * Titles, option labels and a Markdown copy are made from the same fields.
 */
import type { FormAnswer, FormValue, FormWhen } from '@opencode/client'
import type { FormRequest } from '../../../runtime/opencode/records'

export type FormField = FormRequest['fields'][number]

export type FormFieldState = {
  /** What is typed: the answer, the user's own one beside the options, or the digits of a number. */
  text: string
  /** The user's own answer is chosen instead of the options, or beside them. */
  custom: boolean
  /**
   * Values of the options, not their labels. A `string` field answers with the first one only.
   */
  selected: readonly string[]
  boolean: boolean
  /** An external field was shown. */
  acknowledged: boolean
}

export type FormFieldStates = Readonly<Record<string, FormFieldState>>

/**
 * One object serves all missing keys, so it has to be copied before a change, never written to.
 */
const emptyState: FormFieldState = { text: '', custom: false, selected: [], boolean: false, acknowledged: false }

/**
 * Keys come from the form: with a plain lookup one like `constructor` would find what every object
 * inherits.
 */
export function stateOf(states: FormFieldStates, key: string): FormFieldState {
  return Object.hasOwn(states, key) ? states[key]! : emptyState
}

export function finiteNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

export function createFormFieldStates(fields: readonly FormField[], { acknowledgeExternal = false } = {}): FormFieldStates {
  return Object.fromEntries(fields.map((field) => [field.key, { ...emptyState, ...initialState(field, acknowledgeExternal) }]))
}

function initialState(field: FormField, acknowledged: boolean): Partial<FormFieldState> {
  switch (field.type) {
    case 'external':
      return { acknowledged }
    case 'boolean':
      return { boolean: field.default ?? false }
    case 'multiselect':
      return { selected: [...(field.default ?? [])] }
    case 'string': {
      const { default: text, options = [] } = field
      if (!text) return {}
      // A default that is no option becomes the user's own answer: with options `a` and `b`, `c`
      // gives the text `c` and `custom: true`.
      return options.some(({ value }) => value === text) ? { selected: [text] } : { text, custom: options.length > 0 }
    }
    default:
      return { text: String(finiteNumber(field.default) ?? '') }
  }
}

export function formFieldAnswer(field: FormField, states: FormFieldStates): FormValue | undefined {
  const { text, custom, selected, boolean } = stateOf(states, field.key)
  // Blank text has to become undefined here, because `Number('')` would answer 0.
  const typed = text.trim() || undefined
  switch (field.type) {
    case 'external':
      return undefined
    case 'boolean':
      return boolean
    case 'string':
      return field.options?.length && !custom ? selected[0] : typed
    case 'multiselect': {
      // The set drops typed text that equals a chosen option. An empty choice counts as no answer.
      const values = [...new Set(custom && typed ? [...selected, typed] : selected)]
      return values.length > 0 ? values : undefined
    }
    default:
      return typed === undefined ? undefined : finiteNumber(Number(typed))
  }
}

/** The fields that the answers before them ask for, and those answers. Hidden fields answer with their defaults. */
export function readForm(fields: readonly FormField[], states: FormFieldStates): { shown: FormField[]; answers: FormAnswer } {
  const answers = new Map<string, FormValue>()
  const shown: FormField[] = []
  for (const field of fields) {
    // All conditions must hold. A skipped field leaves no answer, so fields that depend on it are
    // skipped as well.
    if (field.type !== 'external' && field.when?.some((condition) => !holds(condition, answers.get(condition.key)))) continue
    const answer = formFieldAnswer(field, states)
    if (answer !== undefined) answers.set(field.key, answer)
    if (!field.hidden) shown.push(field)
  }
  return { shown, answers: Object.fromEntries(answers) }
}

function holds({ op, value }: FormWhen, answer: FormValue | undefined): boolean {
  // Without an answer a condition fails whatever its `op`, also one that asks for a difference.
  if (answer === undefined) return false
  // The last comparison turns the result round for any `op` but `eq`: `['a', 'b']` against `a` is
  // then true === false, so it fails.
  return (Array.isArray(answer) ? answer.includes(String(value)) : answer === value) === (op === 'eq')
}

/**
 * Progress in `useForm` is kept only while this stays equal. New titles or options don't change
 * it; another key, type or order does.
 */
export function fieldsSignature(fields: readonly FormField[]): string {
  return fields.map(({ key, type }) => `${key}:${type}`).join('|')
}

export function fieldTitle({ title, key }: FormField): string {
  return title?.trim() || key
}

export function readOptionLabel(label: string): { text: string; isRecommended: boolean } {
  // `Fast (Recommended)` gives `Fast`. A label that is nothing but the mark stays whole, and
  // doesn't count as recommended.
  const text = label.replace(/\s*\(recommended\)\s*$/i, '') || label
  return { text, isRecommended: text !== label }
}

export function formToMarkdown({ title, fields }: FormRequest): string {
  const blocks = fields
    .filter(({ hidden }) => !hidden)
    .flatMap((field) => {
      const options = field.type === 'string' || field.type === 'multiselect' ? (field.options ?? []) : []
      return [
        `## ${fieldTitle(field)}`,
        field.description?.trim(),
        field.type === 'external' && `<${field.url}>`,
        field.type === 'multiselect' && '_Select all that apply._',
        options.map(({ label, description }) => `- **${label}**${description ? ` — ${description}` : ''}`).join('\n'),
      ]
    })
  return [title.trim() && `# ${title.trim()}`, ...blocks].filter(Boolean).join('\n\n')
}
