/*
 * Sends what the user entered to a session as a shell command, a slash command or a prompt, and
 * keeps a repeated try from arriving twice. The kind is settled first, then leftovers of earlier
 * failed sends are reconciled, and only then does one of three senders post the input. Each sender
 * calls `begin` just before its request, which records the attempt under the ids in use. If the
 * request fails, that record decides whether the message arrived after all or the error goes on to
 * the caller.
 */
import { useCommandsStore } from '../../config/catalogues/commands-store'
import { useSkillsStore } from '../../config/catalogues/skills-store'
import { resolveSendSelection, type SendChoice } from '../../config/choices/send-choice'
import { forgetSentChoice, noteCommandChoice } from '../../config/choices/sent-choices'
import { createMessageId } from '../../lib/message-id'
import { pause } from '../../lib/pause'
import { splitSlashInput } from '../../lib/slash-input'
import { opencodeClient } from '../../runtime/opencode/client'
import { isUnconfirmed, NotSentError } from '../../runtime/opencode/errors'
import type { FileToSend } from '../../runtime/opencode/prompt-files'
import type { ContextItem } from '../../runtime/opencode/prompts'
import { notify } from '../../sessions/notify'
import { openChildStore } from '../../sessions/lists/child-store-sessions'
import { readRevertMarker } from '../../sessions/sending/revert-marker'
import { sendPromptOptimistic } from '../../sessions/sending/optimistic-prompt'
import { isSessionWatchedIn } from '../../sync/directories/child-store'
import { skillInstructionText } from '../../lib/prompt/agent-notes'
import {
  fingerprintOfContext,
  fingerprintOfMessage,
  reconcileWithFailedSends,
  type RetryFacts,
  type SendAttempt,
  type SendPlace,
  settleFailedSend,
} from './failed-sends'
import type { InputMode } from './send-types'

export type SessionInput = SendPlace &
  SendChoice & {
    content: string
    /**
     * Used for prompts alone.
     */
    agentMentionName?: string
    inputMode?: InputMode
    files?: FileToSend[]
    /**
     * Their texts become context of the message and their files join its own. A part with blank
     * text still contributes its files.
     */
    additionalParts?: { text: string; metadata?: Record<string, unknown>; files?: FileToSend[] }[]
    delivery?: 'steer'
    /**
     * A prompt passes the names on as they are; a command gets them as an instruction text in its
     * context.
     */
    skills?: readonly string[]
    retry?: RetryFacts
    /** Prompts and commands wait for it. */
    knowledgeSync?: Promise<unknown>
    /** Records the input in the history of what was sent. */
    appendSubmissions?(): void
    /** Told when the message shows in the transcript. A prompt does so before it leaves. */
    onShown?(): void
    /** Told just before the message leaves. */
    onAttempt?(attempt: SendAttempt): void
  }

/**
 * A slash that names a skill counts as a prompt.
 */
export type InputKind = 'shell' | 'command' | 'prompt'

/** Sends the input as what it is. However often it is tried, the session gets it once. */
export async function dispatchSessionInput(input: SessionInput): Promise<InputKind> {
  const { runtimeKey, sessionId, directory, content, additionalParts = [], retry } = input
  const place = { runtimeKey, sessionId, directory }
  const isShell = input.inputMode === 'shell'
  // May reject when the name can't be resolved. Nothing has been posted by then, so there is
  // nothing to settle.
  const slash = isShell ? null : await readSlashInput(content, directory)
  const kind = isShell ? 'shell' : slash?.kind === 'command' ? 'command' : 'prompt'
  const files = [...(input.files ?? []), ...additionalParts.flatMap((part) => part.files ?? [])]
  const given = isShell ? [] : additionalParts.filter(({ text }) => text.trim()).map(({ text, metadata }) => ({ text, metadata }))
  // The mark keeps a shell command `ls` apart from a prompt `ls`: the first is fingerprinted as
  // `!ls`. A retry that carries its own fingerprint is recognised by that instead.
  const fingerprint =
    retry?.fingerprint ??
    fingerprintOfMessage(
      isShell ? `!${content}` : content,
      files.map(({ url }) => url),
      given,
    )
  // Has to come before any new request: it withdraws context left by failed tries and returns only
  // what must still be posted, or "arrived". If it rejects, nothing is sent, as a second copy
  // could not be ruled out.
  const context = await reconcileWithFailedSends(place, fingerprint, given, retry?.precedesRetry)
  if (context !== 'arrived' && readRevertMarker(sessionId)) await (await loadReverting()).cancelRevertedPrompts(sessionId)

  // Stays undefined until a sender calls `begin`. That tells a failure during preparation from one
  // that may have left something in the session.
  let attempt: SendAttempt | undefined
  const begin: Begin = (messageId, posted) => {
    attempt = {
      fingerprint,
      messageId,
      context: posted.flatMap(({ id, text }) => (id ? { id, fingerprint: fingerprintOfContext(text) } : [])),
    }
    input.onAttempt?.(attempt)
  }
  try {
    if (context === 'arrived') reportEarlierArrival(sessionId)
    else if (isShell) await sendShell(input, begin)
    else if (slash?.kind === 'command') await sendCommand({ ...input, files }, slash, context, begin)
    else
      await sendPrompt(
        { ...input, files, skills: slash ? [...new Set([slash.name, ...(input.skills ?? [])])] : input.skills },
        context,
        begin,
      )
  } catch (error) {
    // A prompt whose answer got lost but whose id is found in the session ends as a success. A
    // command has no message id, so its failure is always thrown on, after its context has been
    // dealt with.
    if (!attempt || !(await settleFailedSend(place, attempt, isUnconfirmed(error)))) throw error
    showWhatArrived(sessionId)
  }
  return kind
}

export function reportEarlierArrival(sessionId: string): void {
  showWhatArrived(sessionId)
  notify('info', 'chat.chatInput.toast.alreadyArrived')
}

/**
 * Not awaited, and its failure is ignored: the message has arrived whether or not the transcript
 * can be refreshed.
 */
function showWhatArrived(sessionId: string): void {
  loadReverting()
    .then((module) => module.refreshSessionMessages(sessionId))
    .catch(() => {})
}

/** Seldom needed: the start does without. */
const loadReverting = () => import('../../sessions/sending/revert-and-fork')

// ---- the three kinds

type Begin = (messageId: string | undefined, context: ContextItem[]) => void

async function sendShell({ runtimeKey, sessionId, directory, content }: SessionInput, begin: Begin): Promise<void> {
  // OpenCode does so by itself for prompts alone: the command and its output would be hidden with what is taken back.
  if (readRevertMarker(sessionId)) await opencodeClient.commitRevert(sessionId, directory)
  const messageId = createMessageId()
  // Comes after the commit, so a failed commit leaves no attempt behind. The id is chosen here
  // rather than by the server, so that the message can be looked up if no answer comes.
  begin(messageId, [])
  await opencodeClient.shellSession({ runtimeKey, sessionId, directory, command: content, messageId })
}

/** The longest that a command which was taken waits for its message, where somebody looks. */
const longestWaitForMessage = 5_000

/** Nothing shows in the transcript before OpenCode's own message: nobody could tell that they are the same. */
async function sendCommand(input: SessionInput, slash: SlashInput, given: ContextItem[], begin: Begin): Promise<void> {
  const { runtimeKey, sessionId: id, directory, files, delivery, skills = [] } = input
  const instruction = skills.length > 0 ? [{ text: skillInstructionText(skills) }] : []
  // The ids serve twice: they let a failed send withdraw this context, and they keep
  // `followNextPrompt` from taking it for the command's message.
  const context = [...given, ...instruction].map((item) => ({ ...item, id: createMessageId() }))
  input.appendSubmissions?.()
  await input.knowledgeSync
  // Must start before the request. A message that came in while the request was running would
  // otherwise already count as known.
  const { come, stop } = followNextPrompt(id, directory, context)
  void come.then(input.onShown)
  begin(undefined, context)
  const choiceId = createMessageId('choice')
  // Noted before the request and forgotten under the same id if that fails.
  noteCommandChoice(id, choiceId, input.content, directory)
  try {
    await opencodeClient.sendCommand({
      runtimeKey,
      id,
      directory,
      ...resolveSendSelection(input),
      command: slash.name,
      arguments: slash.arguments,
      files,
      context,
      delivery,
    })
    // The command is taken by now. Where the session is watched, the caller waits until its
    // message shows, but five seconds at most; elsewhere it returns at once.
    if (isSessionWatchedIn(openChildStore(directory) ?? undefined, id)) await Promise.race([come, pause(longestWaitForMessage)])
  } catch (error) {
    forgetSentChoice(id, choiceId)
    throw error
  } finally {
    // Ends the subscription on success and on failure. If no message has shown by then, `come`
    // stays pending and `onShown` is never called.
    stop()
  }
}

/** `come` resolves when the session has one that it has not now, other than this context. */
function followNextPrompt(
  sessionId: string,
  directory: string | null,
  context: readonly { id: string }[],
): { come: Promise<void>; stop(): void } {
  const store = openChildStore(directory)
  // With no store there is nothing to watch, so `come` is resolved from the start and `onShown` is
  // told without a message to show.
  if (!store) return { come: Promise.resolve(), stop() {} }
  const list = () => store.getState().message[sessionId]?.filter(({ role }) => role === 'user') ?? []
  const known = new Set([...list(), ...context].map(({ id }) => id))
  // Replaced before the return below, because a promise runs its executor at once. The caller thus
  // receives the real unsubscribe function.
  let stop = () => {}
  const come = new Promise<void>((resolve) => {
    // Further changes may call `resolve` again, which has no effect. The subscription itself lasts
    // until `stop` is called.
    stop = store.subscribe(() => list().some(({ id }) => !known.has(id)) && resolve())
  })
  return { come, stop }
}

function sendPrompt(input: SessionInput, given: ContextItem[], begin: Begin): Promise<void> {
  const { runtimeKey, sessionId, directory, content, files, delivery, skills, agentMentionName, appendSubmissions } = input
  const agentMentions = agentMentionName ? [{ name: agentMentionName }] : undefined
  return sendPromptOptimistic({
    runtimeKey,
    sessionId,
    directory,
    content,
    files,
    context: given,
    appendSubmissions,
    ready: input.knowledgeSync,
    onOptimisticInsert: input.onShown,
    // `begin` gets the id and context that go into the request, so a later check asks for exactly
    // these. A failure before this callback runs leaves no attempt.
    send: (messageId, context, signal) => {
      begin(messageId, context)
      return opencodeClient.sendMessage({
        runtimeKey,
        id: sessionId,
        directory,
        ...resolveSendSelection(input),
        text: content,
        agentMentions,
        files,
        context,
        delivery,
        messageId,
        skills,
        signal,
      })
    },
  })
}

// ---- what a slash stands for

type SlashInput = { kind: 'command' | 'skill'; name: string; arguments: string }

/**
 * Looks in the stores first and asks OpenCode only for a name that they don't have. A command wins
 * over a skill of the same name in both rounds.
 */
async function readSlashInput(content: string, directory: string | null): Promise<SlashInput | null> {
  const split = splitSlashInput(content)
  if (!split) return null
  const { name } = split
  const as = (kind: SlashInput['kind']) => ({ kind, name, arguments: split.argument })
  const { getSkillByName, loadSkills } = useSkillsStore.getState()
  if (useCommandsStore.getState().getCommandByName(name, directory)) return as('command')
  if (getSkillByName(name, directory)) return as('skill')
  const [commands, hasSkills] = await Promise.all([opencodeClient.listCommands(directory), loadSkills(directory)])
  if (commands.some((command) => command.name === name)) return as('command')
  // Without the skills nobody can tell whether the name is one, and sending the slash as plain
  // text would be a guess. If they did load and the name is still unknown, the answer is null and
  // the input goes out as an ordinary prompt.
  if (!hasSkills) throw new NotSentError(`Could not load skills to resolve /${name}`)
  return getSkillByName(name, directory) ? as('skill') : null
}
