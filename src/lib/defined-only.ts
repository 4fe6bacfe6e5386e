/** A copy without the keys that have no value. */
export function definedOnly<Fields extends object>(fields: Fields): Fields {
  const copy = {} as Fields
  for (const key in fields) {
    if (fields[key] !== undefined) copy[key] = fields[key]
  }
  return copy
}
