import type { SessionMessageInfo } from '@opencode/client'

const error = { type: 'aborted', message: 'The space was stopped while this was at work' }

/** A copy may have been made while the agent was at work. What is open in it has ended with the space, and would look at work for ever. */
export function closeInterrupted(message: SessionMessageInfo): SessionMessageInfo {
  // Nobody answers for the form of what an agent in a space has written.
  if (message.type !== 'assistant' || !message.time || message.time.completed !== undefined || !Array.isArray(message.content))
    return message
  const completed = Math.max(
    message.time.created,
    ...message.content.map((entry) => (entry?.type === 'tool' && entry.time ? (entry.time.ran ?? entry.time.created) : 0)),
  )
  const content = message.content.map((entry) => {
    if (entry?.type !== 'tool' || !entry.state || entry.state.status === 'completed' || entry.state.status === 'error') return entry
    const { input, ...state } = entry.state
    return {
      ...entry,
      time: { ...entry.time, completed },
      state: { ...state, status: 'error' as const, input: typeof input === 'string' ? {} : input, error },
    }
  })
  return { ...message, content, time: { ...message.time, completed }, error, finish: 'error' }
}
