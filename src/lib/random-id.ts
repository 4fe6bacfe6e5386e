/** Pages that came over plain HTTP from another machine have no `randomUUID`. */
export function randomId(): string {
  return crypto.randomUUID?.() ?? `${Date.now()}-${Math.random().toString(36).slice(2)}`
}
