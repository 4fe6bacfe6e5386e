/** The first of "base", "base-1", "base-2"... that is free. */
export function nameNewItem(base: string, taken: Iterable<string>): string {
  const names = new Set(taken)
  let name = base
  for (let count = 1; names.has(name); count += 1) name = `${base}-${count}`
  return name
}

/** The first of "name-copy", "name-copy-2", "name-copy-3"... that is free. */
export function nameItemCopy(original: string, taken: Iterable<string>): string {
  const names = new Set(taken)
  let name = `${original}-copy`
  for (let count = 2; names.has(name); count += 1) name = `${original}-copy-${count}`
  return name
}

/** "General" beside "general" would look like the same. `present`: the name that the item has now. */
export function isNameTaken(name: string, taken: readonly string[], present?: string): boolean {
  return taken.some((other) => other !== present && other.toLowerCase() === name.toLowerCase())
}

/** Names are typed in commands and messages, where a blank would end them. */
export function toItemName(typed: string): string {
  return typed.trim().replaceAll(/\s+/g, '-')
}
