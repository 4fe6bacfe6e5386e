import { z } from 'zod'

// The calls below /api/projects/{projectId}/config: what a project prepares for new sessions and worktrees. One part is the
// user's own; the other lies in the repository and is shared by all who work on it.

const projectActionSchema = z.looseObject({
  id: z.string(),
  name: z.string(),
  command: z.string(),
  platforms: z.array(z.enum(['darwin', 'linux', 'win32'])).optional(),
  /** One of those that the application draws; any other name means the usual one. */
  icon: z.string().optional(),
  /** "parent": in the project's own folder, also when it is started from a worktree. */
  runIn: z.string().optional(),
  /** Where to find what it starts, for a command that doesn't print its address. "{branch}" and the like stand for the repository's. */
  openUrl: z.string().optional(),
  /** False: an address that it prints is no page to open. */
  autoOpenUrl: z.boolean().optional(),
  /** The id of a port that the desktop shell forwards over SSH: what is served there is opened. */
  desktopOpenSshForward: z.string().optional(),
})

const starterSchema = z.object({ type: z.enum(['command', 'skill']), name: z.string() })
export type Starter = z.output<typeof starterSchema>

const lists = {
  projectActions: z.array(projectActionSchema),
  /** Commands that run in each new worktree. */
  setupWorktree: z.array(z.string()),
  draftStarters: z.array(starterSchema),
}

export const sharedConfigSchema = z.object({ ...lists, plansDir: z.string().optional() })
export type SharedConfig = z.output<typeof sharedConfigSchema>

export const personalConfigSchema = z.object({
  ...lists,
  hiddenSharedActionIds: z.array(z.string()),
  /** "replace": the shared commands don't run. */
  setupWorktreeMode: z.enum(['append', 'replace']),
})
export type PersonalConfig = z.output<typeof personalConfigSchema>

const source = { source: z.enum(['shared', 'personal']) }

export const projectSetupSchema = z.object({
  shared: sharedConfigSchema.extend({ status: z.enum(['ok', 'missing', 'invalid']), path: z.string(), reason: z.string().optional() }),
  personal: personalConfigSchema,
  /** The first prompt in a new worktree waits for its commands. */
  setupWorktreeWait: z.boolean(),
  /** `hash` stands for all that the shared part can run; null: nothing. */
  trust: z.object({ hash: z.string().nullable(), trusted: z.boolean() }),
  projectActions: z.array(projectActionSchema.extend(source)),
  draftStarters: z.array(starterSchema.extend(source)),
})
export type ProjectSetup = z.output<typeof projectSetupSchema>

/** PUT .../config. Each list that is given replaces the stored one. */
export const personalConfigChange = personalConfigSchema.partial().extend({
  projectPath: z.string(),
  setupWorktreeWait: z.boolean().optional(),
})

/** PUT .../config/shared. */
export const sharedConfigChange = sharedConfigSchema.partial().extend({ plansDir: z.string().nullable().optional() })
export type SharedConfigChange = z.output<typeof sharedConfigChange>

/** POST .../config/trust, with the hash of what the user has read. */
export const trustRequest = z.object({ hash: z.string() })
