import { z } from 'zod'

// GET and PATCH /api/config/environment (the user's own variables, which OpenCode starts with) and
// /api/projects/{projectId}/environment (those of a project's sessions and set-up commands). No answer holds a value.

export const isEnvironmentVariableName = (name: string) => /^[A-Za-z_][A-Za-z0-9_]*$/.test(name)

/** Of single characters. Systems start no program at all when one variable is much longer. */
export const longestVariable = 30_000

const valueSchema = z.string().max(longestVariable).refine((value) => !value.includes('\0'))

/** Null takes a variable away; an empty text is a value. */
export const variablesChange = z.object({ variables: z.record(z.string().refine(isEnvironmentVariableName), valueSchema.nullable()) })

export const variableNames = z.object({
  names: z.array(z.string()),
  /** This server did not start OpenCode, so it can't give it any. */
  isOpenCodeForeign: z.literal(true).optional(),
})
export type VariableNames = z.output<typeof variableNames>
