/*
 * Runs a command line for the agent once the commands in it are allowed. The kernel's Shells own
 * the process and its output file; the call itself waits in front, reporting the newest output,
 * until the command ends or the user sends it to the background. In front, the end becomes a
 * result or a ToolFailure. In the background, the call returns the id at once, and the end follows
 * as a message to the session.
 */
import type { ShellInfo } from '@opencode/client'
import type { Kernel } from '../kernel'
import { limitOutput } from './output-limit'
import { shellsOf, type ShellEnd, type Shells } from './shells'
import { ToolFailure, type Tool, type ToolCall, type ToolResult } from './tool'

type ShellToolInput = { command: string; description?: string; timeout?: number; background?: boolean }

const defaultTimeout = 2 * 60 * 1000
const showOutputEvery = 150
/**
 * Each report replaces the one before, so a tick reads just this much from the end of the file,
 * however long the output has grown.
 */
const liveOutputBytes = 16 * 1024

export const shell: Tool<ShellToolInput> = async (input, call) => {
  const resources = commandParts(input.command)
  await call.allow({
    action: 'shell',
    resources,
    // A star in a saved approval would match far more than this command.
    ...(/[*?]/.test(input.command) ? {} : { save: resources }),
    metadata: { ...input, cwd: call.directory },
  })
  // The user may have interrupted while permission was being asked; nothing must start then.
  call.signal.throwIfAborted()
  const shells = shellsOf(call.run.kernel)
  // Later variables win, so those of the call override those of the session. A command that starts
  // in the background gets no time limit, even when the input names one.
  const { id } = shells.start({
    command: input.command,
    directory: call.directory,
    environment: { ...call.run.kernel.sessions.environment(call.run.sessionID), ...call.environment },
    timeout: input.background ? 0 : (input.timeout ?? defaultTimeout),
    metadata: { sessionID: call.run.sessionID, callID: call.callID },
  })
  if (input.background) return goOnInBackground(id, call)

  const end = await waitInFront(shells, id, call)
  if (end === 'background') {
    // The limit was for a command someone waits for; without this line it would still end the
    // command in the background.
    shells.limit(id, 0)
    return goOnInBackground(id, call)
  }
  return finished(end)
}

/**
 * The commands of a line, each to be allowed for itself. Everything that can begin another command or reach another
 * file splits the line, also within quotes: asking once too often is harmless, the opposite is not.
 */
export function commandParts(line: string): string[] {
  // `git log $(rm x)` splits at the parentheses into `git log $` and `rm x`. A line that begins
  // with `$(` leaves a lone `$`, which names no command and is dropped.
  return line
    .split(/[;&|\r\n(){}<>`]+/)
    .map((part) => part.trim())
    .filter((part) => part !== '' && part !== '$')
}

/** Shows the output while the command runs, until it ends, the user interrupts, or sends it to the background. */
async function waitInFront(shells: Shells, id: string, call: ToolCall): Promise<ShellEnd | 'background'> {
  let shown = ''
  const show = async () => {
    const { output } = await shells.lastOutput(id, liveOutputBytes)
    if (output === shown) return
    shown = output
    call.report({ output })
  }
  // A failed read must not fail the call; the next tick tries again.
  const timer = setInterval(() => void show().catch(() => {}), showOutputEvery)
  let stopListening = () => {}
  const sentToBackground = new Promise<'background'>((resolve) => {
    stopListening = call.run.onBackground(() => resolve('background'))
  })
  // Stopping settles `ended`, and that in turn ends the race below.
  const stop = () => void shells.stop(id).catch(() => {})
  call.signal.addEventListener('abort', stop)
  try {
    const end = await Promise.race([shells.ended(id), sentToBackground])
    // Comes before the return, so that an interrupted call fails with the reason of the abort and
    // not as a command that was stopped.
    call.signal.throwIfAborted()
    return end
  } finally {
    clearInterval(timer)
    stopListening()
    call.signal.removeEventListener('abort', stop)
  }
}

function goOnInBackground(id: string, call: ToolCall): ToolResult {
  const { kernel, sessionID } = call.run
  // Not awaited, since the call has to return now while the command goes on.
  void reportEnd(kernel, sessionID, id)
  return {
    text: `The command goes on in the background as ${id}. Its end will be reported.`,
    metadata: { shellID: id, background: true },
  }
}

async function reportEnd(kernel: Kernel, sessionID: string, shellID: string): Promise<void> {
  const { record, output } = await shellsOf(kernel).ended(shellID)
  const { status, exit, time } = record
  const report = {
    text: output.output,
    description: `Background command ${describeEnd(record)}`,
    metadata: { source: 'shell', shellID, status, ...(exit === undefined ? {} : { exit }), endedAt: time.completed ?? Date.now() },
    // Whoever stopped the command knows already.
    resume: status !== 'killed',
  }
  // The session may have been deleted meanwhile.
  await kernel.sessions.synthetic(sessionID, report).catch(() => {})
}

function finished({ record, output }: ShellEnd): ToolResult {
  const limited = limitOutput(output.output, 'end')
  // Output can be lost twice: when just the last part of the file is read, and again in
  // limitOutput. Either way the text has to name the file.
  const isCut = output.truncated || limited.leftOut > 0
  const result: ToolResult = {
    text: isCut ? `(Only the end of the output is shown. All of it: ${record.file})\n\n${limited.text}` : limited.text,
    metadata: {
      ...(record.exit === undefined ? {} : { exit: record.exit }),
      ...(record.signal === undefined ? {} : { signal: record.signal }),
    },
  }
  // A nonzero exit code is still a result, as after `exit 3`. A timeout or a stop throws, with the
  // output so far attached.
  if (record.status === 'exited') return result
  throw new ToolFailure(`The command was ended: ${describeEnd(record)}.`, `shell.${record.status}`, result)
}

function describeEnd(record: ShellInfo): string {
  // At least 1, since a limit of 200 ms would otherwise round to 0 s.
  const seconds = Math.max(1, Math.round(((record.time.completed ?? Date.now()) - record.time.started) / 1000))
  if (record.status === 'timeout') return `time limit reached after ${seconds} s`
  if (record.status === 'killed') return 'stopped'
  return record.signal ? `ended by ${record.signal}` : `exited with code ${record.exit ?? 0}`
}
