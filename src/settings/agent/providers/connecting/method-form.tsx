import type { FormAnswer } from '@opencode/client'
import { useState } from 'react'
import { findFieldProblem } from '../../../../chat/requests/forms/field-checks'
import { type FieldControl, FormFieldInput } from '../../../../chat/requests/forms/field-input'
import { createFormFieldStates, type FormField, readForm, stateOf } from '../../../../chat/requests/forms/form-fields'

type MethodForm = {
  shown: readonly FormField[]
  control: FieldControl
  /** Undefined: there is nothing to send. Null: something is missing, and the fields say so now. */
  readAnswer: () => FormAnswer | undefined | null
}

const noFields: readonly FormField[] = []

/** Of several choices the first is the usual one, unless the provider names another. */
function withUsualChoice(field: FormField): FormField {
  if (field.type !== 'string' || !field.options) return field
  return { ...field, default: field.default || field.options[0]?.value }
}

/** What a provider wants to know beside the key, or before a sign-in. */
export function useMethodForm(fields: readonly FormField[] = noFields, isSending = false): MethodForm {
  const [values, setValues] = useState(() => createFormFieldStates(fields.map(withUsualChoice)))
  const [showsErrors, setShowsErrors] = useState(false)
  const { shown, answers } = readForm(fields, values)
  return {
    shown,
    control: {
      values,
      showsErrors,
      isSending,
      updateValue: (key, patch) => setValues((present) => ({ ...present, [key]: { ...stateOf(present, key), ...patch } })),
    },
    readAnswer() {
      const isComplete = shown.every((field) => !findFieldProblem(field, values))
      setShowsErrors(!isComplete)
      if (!isComplete) return null
      return Object.keys(answers).length > 0 ? answers : undefined
    },
  }
}

export function MethodFields({ form: { shown, control } }: { form: MethodForm }) {
  if (shown.length === 0) return null
  return (
    <div className="flex flex-col gap-2 text-ui">
      {shown.map((field) => (
        <FormFieldInput key={field.key} field={field} control={control} />
      ))}
    </div>
  )
}
