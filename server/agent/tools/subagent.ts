/*
 * Starts another agent in a child session and passes on its report, either as the result of the
 * call or later as a message to the parent session. The call waits for the child's `done` or for
 * the user to send it to the background, whichever comes first. Both ways read the same report,
 * and describeFailure words an unsuccessful one for either.
 */
import type { Child, Kernel } from '../kernel'
import { ToolFailure, type Tool, type ToolResult } from './tool'

export type SubagentInput = { description: string; prompt: string; agent: string; background?: boolean }
type Report = Awaited<Child['done']>

export const subagent: Tool<SubagentInput> = async (input, call) => {
  const agent = (await call.run.kernel.catalog.agents(call.directory)).find((candidate) => candidate.id === input.agent)
  if (!agent) throw new ToolFailure(`There is no agent named ${input.agent}.`, 'subagent.unknown')
  await call.allow({ action: 'subagent', resources: [agent.id], metadata: { description: input.description } })
  const child = await call.run.startChild({
    title: input.description,
    agent: agent.id,
    prompt: input.prompt,
    model: agent.model ?? call.run.model,
  })
  const identity = { sessionID: child.sessionID }
  // Reported before the wait, so that the child session is known while it works.
  call.report(identity)

  const goOnInBackground = (): ToolResult => {
    void reportEnd(call.run.kernel, call.run.sessionID, child, input)
    return { text: `The subagent works on in the background. Its report will follow.`, metadata: { ...identity, background: true } }
  }
  if (input.background) return goOnInBackground()

  let stopListening = () => {}
  const sentToBackground = new Promise<'background'>((resolve) => {
    stopListening = call.run.onBackground(() => resolve('background'))
  })
  const interrupt = () => void child.interrupt().catch(() => {})
  call.signal.addEventListener('abort', interrupt)
  // A signal that was aborted while the child was starting fires no further event, so the listener
  // alone would miss it.
  if (call.signal.aborted) interrupt()
  try {
    const report = await Promise.race([child.done, sentToBackground])
    // An abort counts first, whichever side won the race: the call then neither returns the report
    // nor moves to the background.
    call.signal.throwIfAborted()
    if (report === 'background') return goOnInBackground()
    if (report.outcome === 'succeeded') return { text: report.text, metadata: identity }
    // The failure keeps the child's text and session, so what it had written is not lost.
    throw new ToolFailure(describeFailure(report), `subagent.${report.outcome}`, { text: report.text, metadata: identity })
  } finally {
    stopListening()
    call.signal.removeEventListener('abort', interrupt)
  }
}

async function reportEnd(kernel: Kernel, parentID: string, child: Child, input: SubagentInput): Promise<void> {
  const report = await child.done
  const state = { succeeded: 'completed', failed: 'error', interrupted: 'cancelled' }[report.outcome]
  const message = {
    text: report.outcome === 'succeeded' ? report.text : describeFailure(report),
    description: `Report of the subagent "${input.description}"`,
    metadata: { source: 'subagent', sessionID: child.sessionID, agent: input.agent, description: input.description, state },
    resume: report.outcome !== 'interrupted',
  }
  // The session may have been deleted meanwhile.
  await kernel.sessions.synthetic(parentID, message).catch(() => {})
}

function describeFailure(report: Report): string {
  if (report.outcome === 'interrupted') return 'The subagent was interrupted.'
  return `The subagent failed: ${report.error?.message ?? 'it gave no reason'}`
}
