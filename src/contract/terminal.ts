import { z } from 'zod'

// Terminals live on the server. They are made and ended by calls below /api/terminal; what is typed and printed goes over one
// web socket for all terminals of a window.

const end = {
  exitCode: z.number().nullable(),
  /** What ended it in place of a code of its own, such as "SIGSEGV". */
  signal: z.string().nullable(),
  /** Somebody wanted it to end, here or with Ctrl+C: whatever it says then is no failure. */
  isStopped: z.boolean(),
}
const endSchema = z.object(end)
/** How a terminal's program has ended. */
export type TerminalEnd = z.output<typeof endSchema>
export const notEnded: TerminalEnd = { exitCode: null, signal: null, isStopped: false }

export const terminalSchema = z.object({
  id: z.string(),
  /** As it was named when the terminal was made. */
  cwd: z.string(),
  status: z.enum(['running', 'exited']),
  ...end,
  createdAt: z.number(),
  /** The project action whose command runs in it; null: a shell. */
  action: z.object({ id: z.string(), name: z.string(), icon: z.string().optional() }).nullable(),
})
export type TerminalInfo = z.output<typeof terminalSchema>

const side = z.number().int().min(1).max(65_535)
const size = { cols: side, rows: side }

/** POST /api/terminal */
export const createTerminalSchema = z.object({
  /** Chosen by the window, so that it knows the terminal before this call is answered. */
  id: z.string().regex(/^\w{16,64}$/),
  cwd: z.string().min(1),
  /** "auto", or one that is not installed: the user's own. */
  shell: z.string().default('auto'),
  isLoginShell: z.boolean().default(false),
  /** Programs ask for it to choose colours that can be read. */
  background: z.enum(['light', 'dark']).default('dark'),
  ...size,
  /** Runs this command in place of an interactive shell. An action that runs in this folder already is answered as it is. */
  action: z.object({ id: z.string().min(1), name: z.string(), icon: z.string().optional(), command: z.string().min(1) }).optional(),
})
export type CreateTerminal = z.input<typeof createTerminalSchema>

/** GET /api/terminal, with the query `cwd`; without it those of all folders: what runs, and how each action's last run ended. */
export const terminalListSchema = z.object({
  /** Each one as in `terminalSchema`. One that can't be read must not hide the others. */
  terminals: z.array(z.unknown()),
})

/** GET /api/terminal/shells: the installed ones. */
export const shellListSchema = z.object({ shells: z.array(z.object({ id: z.string(), name: z.string() })) })
export type ShellInfo = z.output<typeof shellListSchema>['shells'][number]

/** GET /api/terminal/commands, with the query `id`, or `below` for a folder, or for all: what would end with these terminals, by name. */
export const terminalCommandsSchema = z.object({ commands: z.array(z.string()) })

/** POST /api/terminal/{id}/stop: interrupts what runs, ends it if that does not help, and answers when it has ended. */

/** DELETE /api/terminal/{id}: closes it like the window of a terminal program. What runs in it is told, and ended soon after. */

/** POST /api/terminal/touch: some window is still there for them. A terminal that nobody has looked at for a day since is ended. */

// ---- the socket

export const terminalSocketPath = '/api/terminal/ws'
/** A URL token opens a shell only if it was made for that. */
export const terminalTokenScope = 'terminal'

const session = z.string()

export const terminalRequestSchema = z.discriminatedUnion('t', [
  /** Answered by a snapshot, then by whatever the terminal prints; in few large pieces where nobody sees it. */
  z.object({ t: z.literal('attach'), s: session, isUnseen: z.boolean().optional() }),
  z.object({ t: z.literal('detach'), s: session }),
  /** The size is that of the window in which somebody types: two windows may show the same terminal. */
  z.object({ t: z.literal('write'), s: session, d: z.string(), ...size }),
  z.object({ t: z.literal('resize'), s: session, ...size }),
  /** Empties the scrollback, in every window. */
  z.object({ t: z.literal('clear'), s: session }),
  /** The number of characters of the output that are drawn. A program that prints more than can be drawn waits for its reader. */
  z.object({ t: z.literal('read'), s: session, n: z.number().int().min(0) }),
  z.object({ t: z.literal('ping') }),
])
export type TerminalRequest = z.output<typeof terminalRequestSchema>

/** `q` counts what a terminal has told. A snapshot holds everything up to its own. */
export const terminalMessageSchema = z.discriminatedUnion('t', [
  z.object({
    t: z.literal('snapshot'),
    s: session,
    q: z.number(),
    history: z.string(),
    ...size,
    status: terminalSchema.shape.status,
    ...end,
  }),
  z.object({ t: z.literal('output'), s: session, q: z.number(), d: z.string() }),
  z.object({ t: z.literal('exit'), s: session, q: z.number(), ...end }),
  /** The server knows no such terminal (any more). */
  z.object({ t: z.literal('unknown'), s: session }),
  z.object({ t: z.literal('pong') }),
])
export type TerminalMessage = z.output<typeof terminalMessageSchema>
