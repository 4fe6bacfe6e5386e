/*
 * Defines the messages between the page of an extension and the application, and checks those that
 * come from the page. What a page says is either a request, which carries an id and gets a result,
 * or a note. readFrameMessage looks at the envelope first, then parses by type and hands on the
 * parsed data rather than what was sent, so receivers see trimmed texts and filled-in defaults.
 * For a message it refuses, explainSilence finds the mistake to tell the author. What the
 * application says is described by types alone, as it is not parsed here.
 */
import { z } from 'zod'
import {
  extensionLimits,
  farRequest,
  generateRequest,
  storageRequest,
  type ExtensionErrorCode,
  type Guest,
} from '../../contract/extensions'

// What the page of an extension and the application say to each other. docs/extensions.md describes each message for authors.
// A message in another form, or of another version, is not answered.

export const extensionChannel = 'morvalen-extension'
/**
 * The envelope takes this number alone. A page that sends another one gets neither an answer nor
 * an explanation, since explainSilence treats such a message as none of ours.
 */
export const extensionProtocol = 1

const id = z.string().min(1).max(128)
const name = z.string().min(1).max(1_024)
/**
 * Trimming comes before the length checks, so a text of spaces alone is refused, and spaces at the
 * ends don't count towards the longest length.
 */
const words = (longest: number) => z.string().trim().min(1).max(longest)
const filePath = words(extensionLimits.path)
const webAddress = z.string().trim().min(1).max(2_048)
/** An issue that nobody has described has an empty text. */
const wordsIfAny = (longest: number) =>
  z
    .string()
    .trim()
    .max(longest)
    .transform((text) => text || undefined)
    .optional()

/**
 * Compared with the length of the JSON text, so it counts UTF-16 units and not bytes; quotes and
 * brackets count, too.
 */
const mostItemData = 4 * 1024

/** An issue, a pull request or anything else with an address that an extension hands over. */
export const extensionItem = z.object({
  id: words(200),
  title: words(300),
  url: webAddress,
  text: wordsIfAny(20_000),
  kind: z.enum(['issue', 'pull']).optional(),
  author: wordsIfAny(100),
  /** Of a pull request. */
  branches: z.object({ head: words(250), base: words(250) }).optional(),
  /** Comes back with the session that is about it. */
  data: z
    .json()
    .refine((data) => JSON.stringify(data).length <= mostItemData)
    .optional(),
})
/**
 * The form after parsing: a `text` or `author` of nothing but spaces has become undefined, so
 * receivers need not check for empty ones.
 */
export type ExtensionItem = z.output<typeof extensionItem>

/**
 * One schema for reading once and for subscribing, so a new kind added here is accepted by both
 * requests.
 */
export const workspaceQuery = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('projects') }),
  z.object({ kind: z.literal('worktrees'), projectId: name }),
  z.object({ kind: z.literal('sessions'), projectId: name }),
])
export type WorkspaceQuery = z.output<typeof workspaceQuery>

/**
 * Strict, unlike the workspace queries: a scope that names more than its kind needs, such as a
 * global one with a `projectId`, is refused instead of being stripped of it.
 */
export const shellScope = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('session'), sessionId: name }),
  z.strictObject({ kind: z.literal('project'), projectId: name }),
  z.strictObject({ kind: z.literal('global') }),
])
export type ShellScope = z.output<typeof shellScope>

/**
 * Not trimmed, so an option's value comes back to the page exactly as it was given.
 */
const controlName = z.string().min(1).max(80)
const statusControl = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('button'), id: controlName, label: controlName, disabled: z.boolean().optional() }),
  z
    .strictObject({
      kind: z.literal('select'),
      id: controlName,
      label: controlName,
      value: controlName,
      disabled: z.boolean().optional(),
      options: z
        .array(z.strictObject({ value: controlName, label: controlName }))
        .min(1)
        .max(50),
    })
    .refine(({ options }) => areDifferent(options.map(({ value }) => value)), 'status control option values must be unique')
    .refine(({ options, value }) => options.some((option) => option.value === value), 'status control value must be one of its options'),
])
export type StatusControl = z.output<typeof statusControl>

/**
 * A set drops what is there twice: for "a", "b", "a" it holds 2 of 3 values, so the answer is
 * false. An empty list counts as different.
 */
function areDifferent(values: readonly string[]): boolean {
  return new Set(values).size === values.length
}

/**
 * Limits the anchor's position in both directions and its size. A position may be negative, as for
 * an anchor partly outside the page, but a width or height has to be above zero.
 */
const bound = 10_000
const length = z.number().positive().max(bound)
const popoverId = z.string().regex(/^[\w.:-]{1,80}$/)
/**
 * Counted in characters of the JSON text, like an item's data, but with room for four times as
 * much.
 */
const mostData = 16 * 1024
const popoverRequest = z.strictObject({
  id: popoverId,
  /** In pixels of the page. */
  anchor: z.strictObject({ x: z.number().min(-bound).max(bound), y: z.number().min(-bound).max(bound), width: length, height: length }),
  width: z.number().int().min(80).max(640),
  height: z.number().int().min(32).max(640),
  side: z.enum(['left', 'right', 'top', 'bottom']).default('left'),
  /** The keyboard goes along. */
  focus: z.boolean().optional(),
  data: z.json().refine((data) => JSON.stringify(data).length <= mostData),
})
export type PopoverRequest = z.output<typeof popoverRequest>
/**
 * A page can only give "closed" or "escape" as its reason in "popover-close"; the other three
 * exist just in what the application tells it.
 */
export type PopoverEnd = 'closed' | 'escape' | 'outside' | 'anchor' | 'owner'

/**
 * A blank error is refused and the whole note with it. Whoever waits for that answer then hears
 * nothing: a file session, for one, goes on waiting until its own time is up.
 */
const failure = words(1_000)
/**
 * Takes a missing payload as well as any other, so a page may leave it out or send an empty
 * object. What was sent is passed on unchecked and typed as unknown.
 */
const nothing = z.unknown().optional()

/** The payloads of what a page asks for, by type. Each is answered with a result. */
export const requestPayloads = {
  toast: z.object({
    kind: z.enum(['info', 'success', 'error']),
    message: words(500),
    /** What its button copies; true: the message. */
    copy: z.union([z.boolean(), z.object({ text: words(100_000) })]).optional(),
    persistent: z.boolean().optional(),
  }),
  'open-url': z.object({ url: webAddress }),
  'open-surface': z.object({ surfaceId: words(80) }),
  'open-session': z.object({ sessionId: name }),
  'clipboard-write': z.object({ text: z.string().min(1).max(100_000) }),
  compose: z.object({ text: words(100_000), mode: z.enum(['replace', 'append']).default('append') }),
  attach: extensionItem,
  prompt: z.object({ text: words(100_000), send: z.boolean().optional(), sessionId: name.optional() }),
  'session-link': extensionItem,
  'open-commit': z.object({ sha: z.string().regex(/^[0-9a-f]{7,64}$/i) }),
  'start-session': extensionItem.extend({
    /** true: a new one, for which everything is chosen. */
    worktree: z
      .union([
        z.boolean(),
        z.object({ kind: z.literal('new'), name: words(100).optional(), baseBranch: words(250).optional() }),
        z.object({ kind: z.literal('existing'), directory: filePath }),
      ])
      .optional(),
    projectId: name.optional(),
    navigation: z.enum(['preserve', 'open']).default('preserve'),
  }),
  close: nothing,
  'oauth-start': nothing,
  'oauth-disconnect': nothing,
  // Only from a page that the application has put together itself (../embedding/embedded-script.js), as is "package-page" below.
  'package-file': z.object({ path: filePath }),
  badge: z.object({ count: z.number().int().min(0).max(999).nullable() }),
  resize: z.object({ height: z.number().int().min(0).max(10_000) }),
  storage: storageRequest.and(z.object({ scope: z.enum(['device', 'server']).default('server') })),
  request: farRequest,
  'service-request': farRequest,
  'service-status': nothing,
  'file-read': z.object({ path: filePath }),
  'file-write': z.object({ path: filePath, content: z.string().max(extensionLimits.file) }),
  'file-list': z.object({ path: filePath }),
  'file-stat': z.object({ path: filePath }),
  generate: generateRequest,
  'workspace-read': workspaceQuery,
  'workspace-subscribe': z.object({ subscriptionId: id, query: workspaceQuery }),
  'workspace-unsubscribe': z.object({ subscriptionId: id }),
  'shells-subscribe': z.strictObject({ subscriptionId: id, scope: shellScope }),
  'shells-unsubscribe': z.strictObject({ subscriptionId: id }),
  'shell-output': z.strictObject({
    shellId: id,
    cursor: z.number().int().min(0).optional(),
    tailBytes: z
      .number()
      .int()
      .positive()
      .max(64 * 1024)
      .optional(),
  }),
  'shell-stop': z.strictObject({ shellId: id }),
  'popover-open': popoverRequest,
  'popover-close': z.strictObject({ id: popoverId, reason: z.enum(['closed', 'escape']).default('closed') }),
  'popover-anchor': z.strictObject({ id: popoverId, active: z.boolean() }),
  'status-controls': z.strictObject({
    controls: z
      .array(statusControl)
      .max(8)
      .refine((controls) => areDifferent(controls.map((one) => one.id)), 'status control ids must be unique'),
  }),
} as const satisfies Record<string, z.ZodType>

export type RequestType = keyof typeof requestPayloads
/**
 * The output and not the input of the schema: a "compose" that was sent without `mode` has
 * "append" here, so handlers need no defaults of their own.
 */
export type RequestPayload<Type extends RequestType> = z.output<(typeof requestPayloads)[Type]>
/**
 * Looking the mapped type up by all of its keys turns it into a union with one member for each
 * type. That way a check of `type` also narrows `payload`.
 */
export type FrameRequest = { [Type in RequestType]: { type: Type; id: string; payload: RequestPayload<Type> } }[RequestType]

/** Whatever the page counts its changes with. It hears the same again. */
const version = z.union([z.string().max(200), z.number()])
/**
 * Text is measured by the length of the string, binary content by its bytes, each with its own
 * limit. The bytes have to arrive as a real Uint8Array, which postMessage keeps; a plain array of
 * numbers is refused.
 */
const snapshot = z.union([
  z.object({ content: z.string().max(extensionLimits.file), version }),
  z.object({ bytes: z.instanceof(Uint8Array<ArrayBuffer>).refine(({ length: size }) => size <= extensionLimits.fileBytes), version }),
])
export type FileSnapshot = z.output<typeof snapshot>

/** What needs no answer, or is one. */
const notes = z.discriminatedUnion('type', [
  z.object({ type: z.literal('hello') }),
  z.object({
    type: z.literal('action-result'),
    id,
    payload: z.union([z.object({ ok: z.literal(true) }), z.object({ ok: z.literal(false), error: failure })]),
  }),
  z.object({
    type: z.literal('resolve-result'),
    id,
    payload: z.union([z.object({ item: extensionItem.nullable() }), z.object({ error: failure })]),
  }),
  z.object({ type: z.literal('file-snapshot-result'), id, payload: z.union([z.object({ snapshot }), z.object({ error: failure })]) }),
  z.object({ type: z.literal('file-change'), payload: z.object({ dirty: z.boolean() }) }),
  z.object({ type: z.literal('file-save') }),
  z.object({ type: z.literal('file-unsupported') }),
  z.object({ type: z.literal('package-page'), payload: z.object({ path: filePath }) }),
])
/**
 * The three results carry the id of the "action", "resolve" or "file-snapshot" message that they
 * answer. The other notes have none, as nobody waits for them by id.
 */
export type FrameNote = z.output<typeof notes>

/**
 * Parsing with this drops the id and the payload from its result, which is why the whole message
 * is parsed again once the type is known.
 */
const envelope = z.object({ channel: z.literal(extensionChannel), v: z.literal(extensionProtocol), type: z.string() })
/**
 * Without a usable id no result could find its way back, so such a request is refused even if its
 * payload is fine.
 */
const request = z.object({ id, payload: z.unknown().optional() })

export function readFrameMessage(data: unknown): { request: FrameRequest } | { note: FrameNote } | null {
  try {
    return parseFrameMessage(data)
  } catch {
    // Nested deeper than anybody can read.
    return null
  }
}

/**
 * The type decides the way: a name in requestPayloads makes it a request, anything else is tried
 * as a note. A type added to both would never be heard as a note.
 */
function parseFrameMessage(data: unknown): ReturnType<typeof readFrameMessage> {
  const head = envelope.safeParse(data).data
  if (!head) return null
  // The type is any string that the page likes. With `in` instead, "constructor" would be found on
  // the prototype and taken for a request without a schema.
  if (!Object.hasOwn(requestPayloads, head.type)) {
    const note = notes.safeParse(data).data
    return note ? { note } : null
  }
  const type = head.type as RequestType
  const asked = request.safeParse(data).data
  // The payload is parsed only when the id was in order. A "badge" with a count of 1,000 gets this
  // far, fails the limit of 999, and null is returned.
  const payload = asked && requestPayloads[type].safeParse(asked.payload)
  // For types without a payload success still counts, although the data may be undefined; a check
  // of the data itself would lose every plain "close".
  return payload?.success ? { request: { type, id: asked!.id, payload: payload.data } as FrameRequest } : null
}

/** What is wrong with a message that nobody hears, for its author. Null: it is none of ours. */
export function explainSilence(data: unknown): { type: string; mistake: string } | null {
  try {
    const type = envelope.safeParse(data).data?.type
    if (type === undefined) return null
    // Puts the real payload schema in place of the unknown one, so that the path of a mistake
    // starts at the message, as in "payload.count". An unknown type is held against the notes, and
    // the mistake then lies in its `type`.
    const schema = Object.hasOwn(requestPayloads, type) ? request.extend({ payload: requestPayloads[type as RequestType] }) : notes
    const issue = schema.safeParse(data).error?.issues[0]
    // Only the first mistake is told. Two controls with the same id give "payload.controls: status
    // control ids must be unique"; a mistake without a path leaves out the colon. A message
    // without mistakes gives null.
    return issue ? { type, mistake: [issue.path.join('.'), issue.message].filter(Boolean).join(': ') } : null
  } catch {
    return null
  }
}

// ---- what the application says

export type ActionPayload = {
  action: string
  sessionId: string
  sessionTitle: string
  directory: string | null
} & (
  | { kind: 'message'; messageId: string; role: 'user' | 'assistant'; text: string }
  | { kind: 'session'; messages?: { id: string; role: 'user' | 'assistant'; text: string; createdAt: number }[]; truncated?: true }
)

/**
 * A popover is the one surface without an entry in the guest: the page that opens it names the
 * entry, hence its exclusion in entryFor.
 */
export type FrameSurface = 'panel' | 'dialog' | 'page' | 'background' | 'status' | 'file' | 'popover'

export type FrameContext = {
  theme: { mode: 'light' | 'dark'; tokens: Record<string, string> }
  locale: string
  directory: string | null
  /** `model`: its provider, "/" and its name. */
  session: { id: string; title: string; busy: boolean; model?: string; agent?: string } | null
  surface: FrameSurface
  connection: { connected: boolean; account: string }
  settings: Record<string, string>
  item: ExtensionItem | ActionPayload | null
  /** What this browser and place have besides. */
  features: { deviceStorage?: true; statusControls?: true; popovers?: true }
  /**
   * Only what the opened page needs to know of itself; where it is placed and how large it is are
   * left out.
   */
  popover?: Pick<PopoverRequest, 'id' | 'data'>
}

/** Each is also told by itself, so that a page can listen to what it needs. */
export const contextParts = ['directory', 'session', 'connection', 'settings', 'item'] as const
/**
 * Theme, locale, surface, features and popover are not among the parts, so a page learns of them
 * from "ready" alone.
 */
type ContextPart = (typeof contextParts)[number]

export type FileContent = { encoding: 'text'; content: string } | { encoding: 'binary'; bytes: Uint8Array<ArrayBuffer> }

/**
 * Channel and version are missing here because the frame link adds them when it posts. A "result"
 * repeats the id of the request, while "resolve", "action" and "file-snapshot" bring an id that
 * the page has to send back with its note.
 */
export type HostMessage =
  | { type: 'ready'; payload: FrameContext }
  | { [Part in ContextPart]: { type: Part; payload: Pick<FrameContext, Part> } }[ContextPart]
  | { type: 'result'; id: string; ok: true; payload?: unknown }
  | { type: 'result'; id: string; ok: false; error: string; code: ExtensionErrorCode }
  | { type: 'workspace' | 'shells'; payload: { subscriptionId: string; snapshot: unknown } }
  | { type: 'session-lifecycle'; payload: { sessionId: string; phase: 'idle' | 'running' | 'retrying' } }
  | { type: 'popover-closed'; payload: { id: string; reason: PopoverEnd } }
  | { type: 'status-control-event'; payload: { id: string; value?: string } }
  | { type: 'resolve'; id: string; payload: { command: string; args: string } }
  | { type: 'action'; id: string; payload: ActionPayload }
  | { type: 'file-open'; payload: { path: string; name: string; readOnly: boolean } & FileContent }
  | { type: 'file-snapshot'; id: string; payload: { purpose: 'save' | 'handoff' } }
  | { type: 'file-saved'; payload: { version: FileSnapshot['version'] } }

/** Becomes a result that failed. */
export class ExtensionHostError extends Error {
  constructor(
    readonly code: ExtensionErrorCode,
    message: string,
  ) {
    super(message)
  }
}

/** The page that a surface shows; null: the extension has none for it. */
export function entryFor(guest: Guest, surface: Exclude<FrameSurface, 'popover'>, fileEditorId?: string): string | null {
  // A dialog and the background fall back to the main entry. The others don't, so an extension
  // without a status or page entry has nothing to show there. A `fileEditorId` that is missing or
  // matches no editor also ends in undefined.
  const entries: Record<Exclude<FrameSurface, 'popover'>, string | undefined> = {
    panel: guest.entry,
    page: guest.pageEntry,
    dialog: guest.attachEntry ?? guest.entry,
    background: guest.backgroundEntry ?? guest.entry,
    status: guest.statusEntry,
    file: guest.fileEditors.find((editor) => editor.id === fileEditorId)?.entry,
  }
  // With null, ExtensionFrame shows its "unavailable" placeholder and calls `onFailure`, rather
  // than loading a page.
  return entries[surface] ?? null
}
