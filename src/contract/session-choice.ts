import type { MorvalenMetadata } from './sessions'

export type SessionChoice = { agent?: string; model?: { providerID: string; id: string; variant?: string } }

/** What the session goes on with, as far as its record names what a scheduled task has worked with there. */
export function ownChoiceOf<Session extends SessionChoice>({ agent, model }: Session, { taskChoice }: MorvalenMetadata): SessionChoice {
  if (!taskChoice) return { agent, model }
  const { own, ...ofTask } = taskChoice
  const isOfTask = model?.providerID === ofTask.model?.providerID && model?.id === ofTask.model?.id
  return { agent: agent === ofTask.agent ? own.agent : agent, model: isOfTask ? own.model : model }
}
