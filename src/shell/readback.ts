/*
 * Chooses the messages that accompany a prompt, lays them out as text and turns the model's reply
 * into no, one or two readings. The selection goes through formatReadbackTranscript into
 * buildReadbackPrompt, and the reply to parseReadbackReadings. A reply that can't be used ends as
 * "none" and not as an error. The limits on length stand in the instructions and are checked again
 * on the reply.
 */
import { z } from 'zod'

// Before a prompt is sent, a small model can read it back: does it have one meaning or several? Here is what it is told,
// and how its answer is read.

export type ReadbackMessage = { role: 'user' | 'assistant'; text: string }
export type ReadbackMode = 'conversation' | 'user-only' | 'prompt-only'
export type Reading = { label: string; prompt: string }
export type Readings = { kind: 'none' } | { kind: 'single'; reading: Reading } | { kind: 'ambiguous'; readings: [Reading, Reading] }

const usualExchanges = 2
const usualUserMessages = 6
const longestLabel = 240
const longestPrompt = 1600

/**
 * The keys of the JSON must stay the same as in `replyForm`, or replies that follow these
 * instructions are no longer understood.
 */
export const readbackSystemPrompt = `You check whether a prompt that a user is about to send to a coding agent has one clear meaning.

Read the recent conversation only to understand the prompt. Never answer the prompt and never carry it out.

Answer with one JSON object and nothing else:
{"ambiguous": boolean, "readings": [{"label": string, "prompt": string}]}

- One clear meaning: "ambiguous" is false and "readings" has one entry.
- Two plausible meanings that would lead to different work: "ambiguous" is true and "readings" has both, the likelier first.
- "label": one short sentence that says what the agent would do, at most ${longestLabel} characters.
- "prompt": the user's prompt rewritten so that it can only have this meaning, at most ${longestPrompt} characters. \
Keep the user's language, names, paths and code as they are, and add no wishes of your own.`

/**
 * Text of nothing but white space gives null.
 */
export function nonEmptyTrimmed(text: string): string | null {
  return text.trim() || null
}

/** The messages that go with the prompt. */
export function selectReadbackMessages(
  messages: readonly ReadbackMessage[],
  mode: ReadbackMode,
  limits: { exchanges?: number; userMessages?: number } = {},
): ReadbackMessage[] {
  if (mode === 'prompt-only') return []
  const ofUser = messages.filter((message) => message.role === 'user')
  if (mode === 'user-only') return ofUser.slice(-countOr(limits.userMessages, usualUserMessages))
  // An exchange is counted by its user message: of the user messages 1, 3 and 5, two exchanges
  // start at 3.
  const first = ofUser.slice(-countOr(limits.exchanges, usualExchanges))[0]
  // Found by identity, so an earlier message with the same text isn't mistaken for it. Without a
  // user message nothing is sent, even if the assistant has spoken.
  return first ? messages.slice(messages.indexOf(first)) : []
}

/**
 * Never gives 0, because slice(-0) would return the whole list: 0.5 becomes 1, while 0, negative
 * and infinite counts give way to the usual one.
 */
function countOr(count: number | undefined, usual: number): number {
  return count !== undefined && Number.isFinite(count) && count > 0 ? Math.max(1, Math.floor(count)) : usual
}

export function formatReadbackTranscript(messages: readonly ReadbackMessage[]): string {
  return messages.map(({ role, text }) => `${role === 'user' ? 'User' : 'Assistant'}: ${text.trim()}`).join('\n\n')
}

export function buildReadbackPrompt(transcript: string, prompt: string): string {
  const conversation = transcript.trim()
  return [
    conversation ? `Recent conversation:\n${conversation}` : 'Recent conversation: none.',
    `New prompt the user just sent:\n${prompt.trim()}`,
  ].join('\n\n')
}

/**
 * Both fields may be missing, but one of the wrong type makes the whole reply fail.
 */
const replyForm = z.object({
  ambiguous: z.boolean().optional(),
  readings: z.array(z.object({ label: z.string(), prompt: z.string() })).optional(),
})

/** The number of readings decides, not what the model calls them. */
export function parseReadbackReadings(reply: string): Readings {
  // The fenced text is tried first. If the fence is only a quotation such as {} inside a prompt,
  // it yields no readings and the whole reply is read.
  const fenced = /```(?:json)?([\s\S]*?)```/i.exec(reply)?.[1]
  // A fence may also stand inside the JSON, in a prompt that quotes code.
  const found = [fenced ?? '', reply].map((text) => replyForm.safeParse(findJsonObject(text)).data?.readings).find(Boolean)
  // Lengths are measured after trimming. Labels become one line; prompts keep their line breaks.
  const readings = (found ?? [])
    .map(({ label, prompt }) => ({ label: label.replace(/\s+/g, ' ').trim(), prompt: prompt.trim() }))
    .filter(({ label, prompt }) => label && prompt && label.length <= longestLabel && prompt.length <= longestPrompt)
  // Taken after the filter, so a first reading that is too long leaves the second as the only one.
  // A third is dropped.
  const [first, second] = readings
  if (!first) return { kind: 'none' }
  return second ? { kind: 'ambiguous', readings: [first, second] } : { kind: 'single', reading: first }
}

/** Models like to write around their JSON: the first balanced span that parses is it. */
function findJsonObject(text: string): unknown {
  for (let start = text.indexOf('{'); start >= 0; start = text.indexOf('{', start + 1)) {
    const end = findClosingBrace(text, start)
    // A brace that never closes doesn't end the search: in '{ {"a":1}' the second one still gives
    // an object.
    if (end < 0) continue
    try {
      return JSON.parse(text.slice(start, end + 1))
    } catch {
      // The braces held no JSON.
    }
  }
  return null
}

/**
 * Braces inside strings don't count: '{"a":"}"}' closes at index 8, not at 6.
 */
function findClosingBrace(text: string, start: number): number {
  let depth = 0
  let isInText = false
  for (let index = start; index < text.length; index += 1) {
    const character = text[index]
    if (isInText) {
      // Skips the escaped character, so that \" doesn't end the string.
      if (character === '\\') index += 1
      else if (character === '"') isInText = false
    } else if (character === '"') isInText = true
    else if (character === '{') depth += 1
    else if (character === '}' && --depth === 0) return index
  }
  return -1
}
