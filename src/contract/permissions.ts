import { z } from 'zod'

// Whether the agent's permission requests wait for the user.

/** "auto" allows every request, "safety" those that a check finds harmless. */
export const permissionMode = z.enum(['ask', 'safety', 'auto'])
export type PermissionMode = z.output<typeof permissionMode>

/** GET /api/permission-auto-accept and the answer to every change. Sessions without a choice of their own have no entry. */
export const permissionModes = z.object({
  modes: z.record(z.string(), permissionMode),
  /** The table with the higher number is the newer one. */
  revision: z.number().optional(),
})
export type PermissionModes = z.output<typeof permissionModes>

/** PUT /api/permission-auto-accept/sessions/{id} */
export const permissionModeChange = z.object({ mode: permissionMode, enabled: z.boolean().optional(), directory: z.string().optional() })
export type PermissionModeChange = z.output<typeof permissionModeChange>
