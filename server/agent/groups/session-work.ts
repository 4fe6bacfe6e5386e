/*
 * Takes in what makes a session work: prompts, commands, synthetic texts, shell commands and
 * compactions, and also what stops, awaits or reverts that work. Apart from shell commands, new
 * work becomes an inbox item that goes through `admit` to the scheduler, with the delivery 'steer'
 * unless the caller chooses another. Shell commands bypass the scheduler and report through
 * session events. The revert routes need an idle session, which `loadIdle` checks. Changes made
 * directly to a session are flushed before the answer.
 */
import type { SessionInboxItem } from '@opencode/client'
import type { Context } from 'hono'
import { z } from 'zod'
import type { Core } from '../core'
import { ApiError, messageNotFound } from '../http/errors'
import { pathPart, queryFlag, readInput } from '../http/input'
import { ascendingId, observeId } from '../ids'
import type { AgentRoutes } from '../kernel'
import { commandMetadata } from '../sessions/inbox-items'
import { allMessages } from '../sessions/message-list'
import { clearRevert, commitRevert, stageRevert } from '../sessions/revert'
import { findSessionAgent, missingAgentText } from '../sessions/run'
import { selectAgent, selectModel } from '../sessions/select'
import { findMessage } from '../sessions/session-state'
import type { StoredSession } from '../sessions/stored-session'
import { readPromptParts } from './prompt-input'
import { delivery, messageId, metadata, promptParts } from './prompt-schemas'

/**
 * Fields that the prompt and the synthetic route have in common; they steer the admission and are
 * kept out of the payload.
 */
const sending = { id: messageId.optional(), delivery: delivery.optional(), resume: z.boolean().optional() }

/** What makes a session work, and what stops or undoes that. */
export function sessionWorkRoutes(routes: AgentRoutes, core: Core): void {
  const { sessions, scheduler, snapshots } = core
  const { catalog } = core.kernel
  const load = (context: Context) => sessions.require(pathPart(context, 'sessionID'))

  // Wraps the scheduler's result as `data`. An id chosen by the caller is passed to `observeId`
  // before the item is admitted; without one, that step is skipped.
  async function admit(session: StoredSession, item: SessionInboxItem, options: { id?: string; resume?: boolean }) {
    if (options.id) observeId(options.id)
    return { data: await scheduler.admit(session, item, options) }
  }

  const promptInput = z.object({ ...sending, ...promptParts, text: z.string(), metadata: metadata.optional() })
  routes.post('/api/session/:sessionID/prompt', async (context) => {
    // After the named fields are taken out, `parts` holds just files, agents and skills, which is
    // what `readPromptParts` takes.
    const { id, resume, delivery = 'steer', text, metadata, ...parts } = await readInput(context, promptInput)
    const session = await load(context)
    // Checked before the attachments are read, so a session without a usable agent costs no file
    // access.
    if (!(await findSessionAgent(core.kernel, session.info))) throw new ApiError('InvalidRequestError', missingAgentText(session.info))
    const payload = { text, ...(await readPromptParts(parts, session.info.location.directory, catalog)), ...(metadata && { metadata }) }
    return context.json(await admit(session, { type: 'user', payload, delivery }, { id, resume }))
  })

  const commandInput = z.object({ ...promptParts, name: z.string().min(1), text: z.string(), delivery: delivery.optional() })
  routes.post('/api/session/:sessionID/command', async (context) => {
    const { delivery = 'steer', name, text, ...parts } = await readInput(context, commandInput)
    const session = await load(context)
    const { directory } = session.info.location
    // Two failures are told apart: an expansion that throws becomes a CommandExecutionError, while
    // an empty result means that no such command exists.
    const expanded = await catalog.expandCommand(directory, name, text).catch((error: unknown) => {
      throw new ApiError('CommandExecutionError', error instanceof Error ? error.message : String(error), { command: name })
    })
    if (!expanded) throw new ApiError('CommandNotFoundError', `There is no command ${name}`, { command: name })
    // Agent and model are switched only after the expansion has worked, so an unknown or failing
    // command leaves the session's choice as it was. They are set before the item is admitted, so
    // that it finds them in place.
    selectAgent(session, expanded.agent)
    selectModel(session, expanded.model)
    // The prompt carries the expanded text; the metadata is made from the name and the text as the
    // caller gave them.
    const payload = { text: expanded.text, ...(await readPromptParts(parts, directory, catalog)), metadata: commandMetadata(name, text) }
    await admit(session, { type: 'user', payload, delivery }, {})
    return context.body(null, 204)
  })

  const syntheticInput = z.object({ ...sending, text: z.string(), description: z.string().optional(), metadata: metadata.optional() })
  routes.post('/api/session/:sessionID/synthetic', async (context) => {
    // What remains as `payload` is the text with its optional description and metadata.
    const { id, resume, delivery = 'steer', ...payload } = await readInput(context, syntheticInput)
    return context.json(await admit(await load(context), { type: 'synthetic', payload, delivery }, { id, resume }))
  })

  const shellInput = z.object({ id: messageId.optional(), command: z.string() })
  routes.post('/api/session/:sessionID/shell', async (context) => {
    const { id = ascendingId('msg'), command } = await readInput(context, shellInput)
    const session = await load(context)
    // A repeated request whose id already belongs to a message starts nothing and gets the same
    // 204, so a caller that sends its own id can try again without running the command twice.
    if (!findMessage(session.state, id)) await runShell(core, session, command, eventIdOf(id))
    return context.body(null, 204)
  })

  const compactInput = z.object({ id: messageId.optional(), delivery: delivery.optional() })
  routes.post('/api/session/:sessionID/compact', async (context) => {
    const { id, delivery = 'steer' } = await readInput(context, compactInput)
    // A compaction has no content of its own, hence the empty payload.
    return context.json(await admit(await load(context), { type: 'compaction', payload: {}, delivery }, { id }))
  })

  routes.post('/api/experimental/session/:sessionID/wait', async (context) => {
    const session = await load(context)
    // The signal of the request goes along so that the wait can end when the caller hangs up.
    await scheduler.wait(session.id, context.req.raw.signal)
    return context.body(null, 204)
  })

  routes.post('/api/session/:sessionID/interrupt', async (context) => {
    const session = await load(context)
    // The result is kept until the flush is over, so the caller hears of the interruption only
    // after its events are written.
    const interrupted = await scheduler.interrupt(session, { resume: queryFlag(context, 'resume') })
    await session.flushed()
    return context.json({ interrupted })
  })

  routes.post('/api/session/:sessionID/background', async (context) => {
    scheduler.background((await load(context)).id)
    return context.body(null, 204)
  })

  // Loads the session and refuses it while the scheduler has it at work. Staging, clearing and
  // committing a revert all come through here, because they would otherwise change messages or
  // files under a running session.
  async function loadIdle(context: Context): Promise<StoredSession> {
    const session = await load(context)
    if (!scheduler.isBusy(session.id)) return session
    throw new ApiError('SessionBusyError', 'The session is at work. Stop it first.', { sessionID: session.id })
  }

  // Without `files` the flag is false, so a caller has to ask for the files explicitly.
  const stageInput = z.object({ messageID: messageId, files: z.boolean().default(false) })
  routes.post('/api/session/:sessionID/revert/stage', async (context) => {
    const { messageID, files } = await readInput(context, stageInput)
    const session = await loadIdle(context)
    const data = await stageRevert(session, messageID, files, snapshots)
    await session.flushed()
    return context.json({ data })
  })

  routes.delete('/api/session/:sessionID/revert', async (context) => {
    const session = await loadIdle(context)
    await clearRevert(session, snapshots)
    await session.flushed()
    return context.body(null, 204)
  })

  routes.post('/api/session/:sessionID/revert/commit', async (context) => {
    const session = await loadIdle(context)
    // Unlike staging and clearing, this needs no snapshots and is not awaited; the flush after it
    // covers the write.
    commitRevert(session)
    await session.flushed()
    return context.body(null, 204)
  })

  routes.get('/api/session/:sessionID/message/:messageID', async (context) => {
    const session = await load(context)
    const messageID = pathPart(context, 'messageID')
    // An id that is not among the session's messages gets a not-found error with both ids.
    const data = allMessages(session.state).find((message) => message.id === messageID)
    if (!data) throw messageNotFound(session.id, messageID)
    return context.json({ data })
  })
}

/** A message that comes from an event carries the event's id, so a wished message id becomes the event's. */
function eventIdOf(id: string): string {
  // `msg_01` becomes `evt_01`. The pattern is anchored, so a later `msg_` within the id stays.
  return id.replace(/^msg_/, 'evt_')
}

/**
 * Starts a command and returns once it runs, not once it has ended. If the start fails, the error
 * reaches the caller and no event is emitted. The output comes later in the event
 * 'session.shell.ended'.
 */
async function runShell({ kernel, sessions }: Core, session: StoredSession, command: string, eventID: string): Promise<void> {
  const { directory } = session.info.location
  const shell = await kernel.catalog.startShell({
    command,
    directory,
    environment: sessions.environment(session.id),
    metadata: { sessionID: session.id },
  })
  // The given id ties this event to the message id of the request, and the route's check for
  // repeats looks for that message.
  session.emit('session.shell.started', { shell: shell.info }, eventID)
  // The command runs, so nothing may tell the caller that it was refused.
  await session.flushed().catch(() => {})
  // Not awaited, since a command may run for long. The end is emitted by session id instead of
  // through `session`, and the last catch keeps a failure from becoming an unhandled rejection.
  void shell.ended
    .then(({ info, output }) => sessions.emit(session.id, 'session.shell.ended', { shell: info, output }))
    // The session may be gone by then.
    .catch(() => {})
}
