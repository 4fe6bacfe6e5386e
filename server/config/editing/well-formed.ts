import type { z } from 'zod'
import type { Values } from './differences'

/** The fields of a definition as they are written. One of a wrong form counts as missing: people write these by hand. */
export function readWellFormed<Shape extends Record<string, z.ZodType>>(
  schema: z.ZodObject<Shape>,
  written: Values,
): Partial<z.output<z.ZodObject<Shape>>> {
  const fields = Object.entries(schema.shape).filter(
    ([name, field]) => written[name] !== undefined && field.safeParse(written[name]).success,
  )
  return Object.fromEntries(fields.map(([name]) => [name, written[name]])) as Partial<z.output<z.ZodObject<Shape>>>
}
