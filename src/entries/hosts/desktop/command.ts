import { z } from 'zod'

/** A command of the desktop shell: refuses what the shell would not understand. */
export type Command = (args: unknown) => unknown
export type Commands = Record<`desktop_${string}`, Command>

/** A field that the shell doesn't know is a mistake of the page, and fails here. */
export function command<Shape extends z.ZodRawShape>(fields: Shape, run: (args: z.output<z.ZodObject<Shape>>) => unknown): Command {
  const schema = z.strictObject(fields)
  return (args) => run(schema.parse(args) as z.output<z.ZodObject<Shape>>)
}

/** For commands that change nothing a browser could show. */
export const nothing = () => null

export const headersSchema = z.record(z.string(), z.string())
