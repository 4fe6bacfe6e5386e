import type { Tool } from './tool'

export type Todo = { content: string; status: 'pending' | 'in_progress' | 'completed' | 'cancelled' }

const marks = { pending: '[ ]', in_progress: '[>]', completed: '[x]', cancelled: '[-]' }

/** The agent's own list of what it is about to do. Each call replaces the list. */
export const todo: Tool<{ todos: Todo[] }> = async ({ todos }) => ({
  text: todos.map((entry) => `${marks[entry.status]} ${entry.content}`).join('\n') || 'The list is empty.',
  metadata: { todos },
})
