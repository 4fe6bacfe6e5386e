import type { V2Event } from '@opencode/client'
import { z } from 'zod'
import type { AppEvents } from './events'
import type { NoticeWords } from './notifications'
import type { PageNotice } from './sessions'

// What the server adds to OpenCode's published API, and the message stream.

// ---- calls

/** GET /api/opencode/health. The server holds the answer for at most this many ms while OpenCode starts. */
export const openCodeHealth = z.object({ healthy: z.boolean() })
export const longestHealthWait = 30_000

/** GET /api/opencode/compatibility */
export const openCodeCompatibility = z.object({
  state: z.enum(['compatible', 'incompatible', 'unavailable']),
  installation: z.enum(['bundled', 'external', 'local']),
  version: z.string().optional(),
  minimumVersion: z.string().optional(),
  canInstall: z.boolean(),
  binary: z.string().optional(),
})
export type OpenCodeCompatibility = z.output<typeof openCodeCompatibility>

/** POST installs the newest OpenCode 2 for this server alone and answers when that is at work. DELETE calls it off. */
export const openCodeInstallPath = '/api/opencode/install-v2'
/** GET /api/opencode/install-v2: how far it is; null while none is being installed. `megabytes`: of what has come so far. */
export const openCodeInstallation = z.object({ step: z.enum(['download', 'start']), megabytes: z.number() }).nullable()
export type OpenCodeInstallation = z.output<typeof openCodeInstallation>
/** The `code` of a failed installation. With any other the server's own words tell more. */
export const openCodeInstallFailures = ['npm-missing', 'network', 'disk-full', 'not-allowed', 'not-found'] as const
export type OpenCodeInstallFailure = (typeof openCodeInstallFailures)[number]
/** The `code` of one that somebody has called off. */
export const openCodeInstallCalledOff = 'called-off'
/** The same by hand, on every system. */
export const openCodeInstallCommand = 'npm install -g @opencode/cli'

/** What every session record has beside OpenCode's own fields: list, get, create and fork. */
export type SessionAdditions = {
  metadata: Record<string, unknown>
  project?: { id: string; worktree: string }
}

// ---- part shells

/** Named in GET /api/version by a server that leaves long outputs out of message pages when asked to. */
export const partShellsCapability = 'message-part-shells'
/** Set to "1" on GET /api/session/{id}/message to ask for it. */
export const partShellsHeader = 'x-morvalen-part-shells'
/** Tools whose output is not kept once their call has ended; whoever needs it reads the whole message again. */
export const bulkyTools: ReadonlySet<string> = new Set([
  'read',
  'grep',
  'glob',
  'webfetch',
  'websearch',
  'codesearch',
  'shell',
  'execute',
  'skill',
])
/** The key in the metadata of a call's state that tells how long the left out output was. */
export const leftOutOutputKey = 'morvalenOutput'
export type LeftOutOutput = { chars: number }

// ---- files of prompts

/**
 * GET a file of a prompt as it was sent. Message pages without long outputs, events and the answer to a prompt hold no long files:
 * there `data` is empty, and `address` leads here. Its last parameter says how many bytes the file has.
 */
export const sentFilePath = '/api/morvalen/sent-file'
export type LeftOutFile = { data: ''; address: string }

// ---- message stream

/** The web socket's path; its query holds `mv_url_token`, `bundles` if wanted and, after a first connection, `lastEventId`. */
export const messageStreamPath = '/api/morvalen/message-stream/ws'
/** The events of the web socket as server-sent events, without frames and without replay. */
export const eventStreamPath = '/api/event'
/** A window that asks for events with this header can let the agent work in pages. */
export const browserDriverHeader = 'x-morvalen-browser'

const eventFrame = z.object({
  type: z.literal('event'),
  eventId: z.string().optional(),
  directory: z.string().optional(),
  payload: z.unknown(),
})

/** One text message of the web socket. */
export const streamFrame = z.discriminatedUnion('type', [
  /** The first frame. `replayReset`: events were missed, everything has to be read again. */
  z.object({ type: z.literal('ready'), replayReset: z.boolean().optional() }),
  eventFrame,
  /** Deltas that followed each other closely, those of one text joined. Only for a window whose query says `bundles=true`. */
  z.object({ type: z.literal('events'), frames: z.array(eventFrame) }),
  z.object({ type: z.literal('heartbeat') }),
  /** Much waits in the socket: the window is to take its time. */
  z.object({ type: z.literal('backpressure') }),
  /** A refusal; the socket closes behind it. */
  z.object({ type: z.literal('error'), message: z.string().optional() }),
])
export type StreamFrame = z.output<typeof streamFrame>

/** A window that doubts its web socket sends this, and the server answers with a heartbeat at once. */
export const streamQuestion = 'are you there?'

/** Close codes of the web socket. */
export const streamClosed = { serverEnds: 1001, eventsMissed: 1012, tooSlow: 1013 } as const

/** Why the user is notified. */
export type NoticeKind = 'completion' | 'subtask' | 'error' | 'question' | 'plugin' | 'opencode-restart-interrupted'

type SessionStatusChange =
  | { sessionID: string; status: 'idle' | 'busy' }
  | { sessionID: string; status: 'retry'; metadata: { attempt: number; message: string; next: number } }

/** The properties of the server's own events on the message stream, by type. */
export type ServerEvents = {
  /** The server's view changed without an event of OpenCode. */
  'morvalen:session-status': SessionStatusChange
  /** The server has lost OpenCode. When it has it again, the stream begins anew. */
  'morvalen:opencode-away': Record<string, never>
  'morvalen:session-archived': { sessionID: string; archivedAt: number }
  /** All of the session's metadata. */
  'morvalen:session-metadata': { sessionID: string; metadata: Record<string, unknown> }
  'morvalen:notification': {
    kind: NoticeKind
    title?: string
    body?: string
    texts?: NoticeWords['texts']
    tag?: string
    sessionId?: string
    directory?: string
    showWhenFocused?: boolean
    requireHidden?: boolean
    desktopNotificationDelivered?: boolean
    desktopStdoutActive?: boolean
  }
  'morvalen:permission-auto-accept.updated': {
    modes: Record<string, 'ask' | 'safety' | 'auto'>
    revision: number
    spaceId?: string
  }
  /** An automatic mode did not accept this request. */
  'morvalen:permission-auto-accept.left-for-user': {
    sessionID: string
    requestID: string
    directory?: string
    message?: string
  }
  'morvalen:page-waiting': PageNotice
  'morvalen:page-settled': PageNotice
  'morvalen:space-progress': {
    spaceId: string
    step: 'image' | 'create' | 'copy' | 'start' | 'ready' | 'failed' | null
    state: 'preparing' | 'running' | 'exited' | 'failed' | 'unreachable' | 'missing'
    failure: { code: string; message: string } | null
  }
  'morvalen:space-stream': { spaceId: string; status: 'connected' | 'disconnected' }
  'morvalen:space-setup': { spaceId: string }
  'morvalen:space-permission-stream': { spaceId: string }
  /** Only in server-sent events, every 10 s; the web socket has a frame for it. */
  'morvalen:heartbeat': Record<string, never>
}

/** Events that already have the form in which the application handles OpenCode's: they are taken as they are. */
export type TranslatedEvents = {
  /** OpenCode dropped what it kept of this directory. */
  'location.shutdown': Record<string, never>
  /** A session came back from the archive. */
  'session.created': { info: Record<string, unknown> }
}

type EventsOf<Map> = { [Type in keyof Map]: { type: Type; properties: Map[Type] } }[keyof Map]

/** What travels on the stream: OpenCode's events as it sends them have `data`, all others `properties`. */
export type StreamPayload = V2Event | EventsOf<ServerEvents> | EventsOf<AppEvents> | EventsOf<TranslatedEvents>
