import { longestMemoryBody, longestMemoryTitle, type MemoryEntry } from '../../contract/agent-memory'

// Title and text of a memory are written as one, the title being its first line: others may change either of them meanwhile.

export type MemoryText = Pick<MemoryEntry, 'title' | 'body'>

export const joinMemory = ({ title, body }: MemoryText) => `${title.replace(/\s*\n\s*/g, ' ')}\n${body}`

export function splitMemory(text: string): MemoryText {
  const end = text.indexOf('\n')
  return end < 0 ? { title: text, body: '' } : { title: text.slice(0, end), body: text.slice(end + 1) }
}

/** Neither title nor text can be saved empty: who clears one and leaves it gets that one back, and keeps what else was written. */
export function fillMemory(text: string, former: MemoryText): MemoryText {
  const { title, body } = splitMemory(text)
  return { title: title.trim() ? title : former.title, body: body.trim() ? body : former.body }
}

export function measureMemory(text: string): { count: number; longest: number } {
  const { title, body } = splitMemory(text)
  return title.length > longestMemoryTitle
    ? { count: title.length, longest: longestMemoryTitle }
    : { count: body.length, longest: longestMemoryBody }
}
