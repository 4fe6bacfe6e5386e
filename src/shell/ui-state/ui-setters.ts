import { capitalize } from '../../lib/capitalize'

// For each field of the interface store there is a setter named after it: `fontSize` has `setFontSize`, and a flag such
// as `isHelpDialogOpen` has `setHelpDialogOpen`. They all do the same, so they are made here and not written out.

type SetterName<Field extends string> = Field extends `is${infer Rest}`
  ? Rest extends Capitalize<Rest>
    ? `set${Rest}`
    : `set${Capitalize<Field>}`
  : `set${Capitalize<Field>}`

export type Setters<Fields> = {
  [Field in keyof Fields & string as SetterName<Field>]: (value: Fields[Field]) => void
}

/** How one topic of the store changes its own fields. */
export type Change<Fields> = (change: Partial<Fields> | ((fields: Fields) => Partial<Fields>)) => void

export function setterName(field: string): string {
  return `set${capitalize(field.replace(/^is(?=[A-Z])/, ''))}`
}

/** Setting what is set already tells nobody. `limit` answers the value that the store takes instead of the given one. */
export function createSetters<Fields extends object>(
  initial: Fields,
  change: Change<Fields>,
  limit: (field: keyof Fields, value: unknown) => unknown = (_field, value) => value,
): Setters<Fields> {
  const setters = (Object.keys(initial) as (keyof Fields & string)[]).map((field) => {
    const set = (given: unknown) => {
      const value = limit(field, given)
      change((fields) => (Object.is(fields[field], value) ? fields : ({ [field]: value } as Partial<Fields>)))
    }
    return [setterName(field), set]
  })
  return Object.fromEntries(setters) as Setters<Fields>
}
