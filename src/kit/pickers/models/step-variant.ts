/** The next of default, first, ..., last, in either direction and round again. Null is the default. */
export function stepVariant(variants: readonly string[], current: string | null | undefined, step: 1 | -1): string | null {
  const cycle = [null, ...variants]
  return cycle[(Math.max(0, cycle.indexOf(current ?? null)) + step + cycle.length) % cycle.length] ?? null
}
