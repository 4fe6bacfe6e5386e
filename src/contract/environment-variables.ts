import { z } from 'zod'

// GET and PATCH /api/config/environment (the user's own variables, which OpenCode starts with) and
// /api/projects/{projectId}/environment (those of a project's sessions and set-up commands). No answer holds a value.

export const isEnvironmentVariableName = (name: string) => /^[A-Za-z_][A-Za-z0-9_]*$/.test(name)

/** Of single characters. Systems start no program at all when one variable is much longer. */
export const longestVariable = 30_000

export const variableValue = z
  .string()
  .max(longestVariable)
  .refine((value) => !value.includes('\0'))

/** Null takes a variable away; an empty text is a value. */
export const variablesChange = z.object({ variables: z.record(z.string().refine(isEnvironmentVariableName), variableValue.nullable()) })

/** How the last run of a project's command went. */
export const commandStatus = z.discriminatedUnion('state', [
  z.object({ state: z.literal('applied'), count: z.number() }),
  /** What an earlier run has printed still counts. */
  z.object({ state: z.literal('failed'), reason: z.enum(['exit', 'timeout', 'output']), exitCode: z.number().optional() }),
])
export type CommandStatus = z.output<typeof commandStatus>

export const variableNames = z.object({
  names: z.array(z.string()),
  /** This server did not start OpenCode, so it can't give it any. */
  isOpenCodeForeign: z.literal(true).optional(),
  /** A project can have a command that prints more of them, as a JSON object. POST .../environment/run runs it. */
  command: z.string().nullish(),
  status: commandStatus.nullish(),
})
export type VariableNames = z.output<typeof variableNames>

/** PATCH of a project. Another command forgets what the last one has printed. */
export const projectVariablesChange = z.union([variablesChange, z.object({ command: z.string().trim().min(1).nullable() })])
