/*
 * Turns what the server sends into typed events for subscribers, or into null. A message is first
 * read as an envelope of type and properties; the type then picks a function from `readers`, which
 * builds the schema for those properties. Fields with a fallback are repaired, while a wrong field
 * without one drops the whole notice. A transform then adds the event's own type, usually without
 * the prefix, and `AppEvent` is derived from these outputs. `satisfies` makes the compiler demand
 * a reader for each key of `AppEvents` and still keeps the exact output types that this derivation
 * needs.
 */
import { z } from 'zod'
import { damagedFile } from '../../contract/damaged-files'
import type { AppEvents } from '../../contract/events'
import { serverQueueSession } from '../../contract/message-queue'

// The server's own notices, each read on its own: one in a form that this window doesn't know must not stop the others.

const text = z.string().min(1)
/**
 * An empty or wrongly typed value becomes undefined instead of failing the notice, so an optional
 * detail can't cost the subscribers the rest.
 */
const optionalText = text.optional().catch(undefined)
/**
 * The fallback is a function so that the clock is read when the notice is parsed; a plain value
 * would be fixed once, when the module loads. A missing time counts as wrong too and becomes the
 * present.
 */
const timeOrNow = z.number().catch(() => Date.now())
/**
 * Only a real `true` counts: 'yes', 1 and a missing value all end as false. The cast is needed
 * because the literal's type doesn't admit false as a fallback, and the transform widens the
 * result to a plain boolean.
 */
const flag = z
  .literal(true)
  .catch(false as never)
  .transform(Boolean)
/**
 * Any keys with any values, but a list is refused. Where it is used with a fallback, parameters
 * sent as `[1]` therefore become an empty object.
 */
const record = z.record(z.string(), z.unknown())

/**
 * Replaces the context as a whole: if only the directory is of the wrong type, the session's id is
 * given up with it.
 */
const noContext = { sessionId: null, directory: null }

/** Each is made when its notice comes: most never do. */
const readers = {
  'morvalen:message-queue.updated': () =>
    z
      .object({ session: serverQueueSession, revision: z.number(), spaceId: optionalText })
      .transform((properties) => ({ type: 'morvalen:message-queue.updated' as const, properties })),
  'morvalen:space-queue-stream': () =>
    z.object({ spaceId: text }).transform((queue) => ({ type: 'space-queue-stream' as const, ...queue })),
  'morvalen:session-created': () =>
    z
      .object({
        sessionId: text,
        directory: text,
        createdAt: timeOrNow,
        promptDispatched: flag,
        dispatchedAsCommand: flag,
        projectId: optionalText,
      })
      .transform((session) => ({ type: 'session-created' as const, ...session })),
  'morvalen:scheduled-task-ran': () =>
    z
      .object({
        projectId: text,
        taskId: text,
        ranAt: timeOrNow,
        status: z.enum(['running', 'error', 'success']).catch('success'),
        sessionId: optionalText,
      })
      .transform((run) => ({ type: 'scheduled-task-ran' as const, ...run })),
  'morvalen:scheduled-tasks-changed': () =>
    z.object({ projectId: text }).transform((change) => ({ type: 'scheduled-tasks-changed' as const, ...change })),
  'morvalen:settings-changed': () =>
    z.object({ keys: z.array(z.string()) }).transform((change) => ({ type: 'settings-changed' as const, ...change })),
  'morvalen:project-setup-changed': () => z.object({}).transform(() => ({ type: 'project-setup-changed' as const })),
  'morvalen:session-folders-changed': () => z.object({}).transform(() => ({ type: 'session-folders-changed' as const })),
  'morvalen:file-damaged': () => damagedFile.transform((damage) => ({ type: 'file-damaged' as const, damage })),
  'morvalen:worktree-changed': () =>
    z
      .object({ directories: z.array(z.string()), at: timeOrNow })
      .transform(({ directories, at }) => ({ type: 'worktree-changed' as const, directories, changedAt: at })),
  'morvalen:repository-changed': () =>
    z.object({ directory: text, by: text }).transform((change) => ({ type: 'repository-changed' as const, ...change })),
  'morvalen:terminals-changed': () =>
    z.object({ cwd: text, closedId: optionalText }).transform((change) => ({ type: 'terminals-changed' as const, ...change })),
  'morvalen:source-control.activity': () =>
    z
      .object({ instance: text, owner: text, repo: text, number: z.number() })
      .transform((activity) => ({ type: 'source-control-activity' as const, ...activity })),
  'morvalen:project-context-changed': () =>
    z.object({ projectId: text }).transform((change) => ({ type: 'project-context-changed' as const, ...change })),
  'morvalen:knowledge-removed': () =>
    z
      .object({ id: text, kind: z.enum(['note', 'todo', 'plan', 'memory']), title: z.string() })
      .transform((removal) => ({ type: 'knowledge-removed' as const, ...removal })),
  'morvalen:agent-memory-changed': () =>
    z
      .object({ scope: z.enum(['project', 'global']).catch('global'), projectId: optionalText })
      .transform((change) => ({ type: 'agent-memory-changed' as const, ...change })),
  'morvalen:plan-open-request': () =>
    z
      .object({ projectId: text, planId: text, title: z.string().catch(''), directory: optionalText, sessionId: optionalText })
      .transform((request) => ({ type: 'plan-open-request' as const, ...request })),
  'morvalen:file-open-request': () =>
    z
      .object({ path: text, directory: optionalText, sessionId: optionalText })
      .transform((request) => ({ type: 'file-open-request' as const, ...request })),
  'morvalen:routing.updated': () =>
    z
      .object({ available: z.boolean(), autoReady: z.boolean() })
      .transform((availability) => ({ type: 'routing-updated' as const, ...availability })),
  'morvalen:routing.decision': () =>
    z
      .object({
        sessionId: text,
        categoryId: z.string().nullable(),
        model: z.object({ providerID: z.string(), modelID: z.string() }),
        variant: z.string().nullable(),
        agent: z.string().nullable(),
        ownAgent: z.string().nullable(),
      })
      .transform((decision) => ({ type: 'routing-decision' as const, decision })),
  'morvalen:routing.agent-settled': () =>
    z.object({ sessionId: text }).transform((settled) => ({ type: 'routing-agent-settled' as const, ...settled })),
  'morvalen:routing.permission-held': () =>
    z
      .object({ permissionId: text, score: z.number(), kind: z.string() })
      .transform((held) => ({ type: 'routing-permission-held' as const, ...held })),
  'morvalen:routing.safety-skipped': () =>
    z.object({ error: z.string() }).transform((failure) => ({ type: 'routing-safety-skipped' as const, ...failure })),
  'morvalen:browser-control-request': () =>
    z
      .object({
        requestId: text,
        action: text,
        parameters: record.catch({}),
        context: z.object({ sessionId: z.string().nullable(), directory: z.string().nullable() }).catch(noContext),
        lastTabId: z.string().nullable().catch(null),
        isFirst: z.boolean().catch(true),
        hasDriver: z.boolean().catch(false),
      })
      .transform((request) => ({ type: 'browser-control-request' as const, ...request })),
  'morvalen:extensions-changed': () => z.object({}).transform(() => ({ type: 'extensions-changed' as const })),
  'morvalen:browser-control-ended': () =>
    z.object({ requestId: text }).transform((end) => ({ type: 'browser-control-ended' as const, ...end })),
  'morvalen:browser-provider-reset': () =>
    z.object({ provider: z.string() }).transform((reset) => ({ type: 'browser-provider-reset' as const, ...reset })),
} satisfies Record<keyof AppEvents, () => z.ZodType>

/** What subscribers of the application's own events get. */
export type AppEvent = { [Type in keyof typeof readers]: z.output<ReturnType<(typeof readers)[Type]>> }[keyof typeof readers]

/**
 * Only the envelope is checked here. The properties stay unknown until the type has told which
 * schema fits them.
 */
const message = z.object({ type: z.string(), properties: z.unknown() })

/**
 * Looks at own keys only. With `in`, inherited names such as 'constructor' would pass as known
 * types, and `readAppEvent` would then call something that is no reader. Adding an entry to
 * `readers` is enough to make its type known here.
 */
export function isAppEvent(type: string): type is keyof AppEvents {
  return Object.hasOwn(readers, type)
}

/** Null for what this window doesn't know, and for a notice that says too little. */
export function readAppEvent(sent: unknown): AppEvent | null {
  // Parsing doesn't throw on a message of another shape: its data is undefined, the type falls
  // back to one that has no reader, and the answer is null.
  const { type = '', properties } = message.safeParse(sent).data ?? {}
  // A failed parse has no data and ends as null as well. A 'morvalen:scheduled-task-ran' with
  // projectId 'p', taskId 't' and status 'skipped' comes out as 'scheduled-task-ran' with status
  // 'success' and the present time; without its taskId it gives null. Properties that the schema
  // doesn't name are left out of the event, so a new one has to be added to its reader before
  // subscribers can see it.
  return isAppEvent(type) ? (readers[type]().safeParse(properties).data ?? null) : null
}
