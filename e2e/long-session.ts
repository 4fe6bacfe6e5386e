/*
 * Builds sessions of generated messages and puts them on the server by importing, so no model has
 * to answer. `importLongSession` has `describeMessage` make each message from its index alone,
 * then hands the list to `importSession`. As ids come from the index too, a test can find a
 * message again with `longSessionMessageId`.
 */
import type { JsonValue, SessionMessageInfo } from '@opencode/client'
import type { Agent } from './prompt'

const sentence = 'The upload gives up on the first error, whatever it is, so a short wait and a second try should help. '

/** A session with this many messages, four in each turn: "Question 7", two steps with tools, and "Answer 7" of some length. */
export async function importLongSession(agent: Agent, messageCount: number, title = `${messageCount} messages`): Promise<string> {
  // Messages lie one second apart and the last is created 61 seconds ago, so no time is in the
  // future.
  const start = Date.now() - (messageCount + 60) * 1000
  return importSession(
    agent,
    title,
    Array.from({ length: messageCount }, (_, index) => describeMessage(index, start + index * 1000)),
  )
}

export async function importSession(agent: Agent, title: string, messages: readonly SessionMessageInfo[]): Promise<string> {
  const pattern = await agent.createSession({ title })
  // An empty session made by the server lends its exported `info` to the import. It is removed,
  // and the copy gets its id with an "L" behind it.
  const { info } = await agent.client.session.export({ sessionID: pattern })
  await agent.client.session.remove({ sessionID: pattern })
  const id = `${pattern}L`
  await agent.client.session.import({
    info: { ...info, id },
    messages: messages as readonly unknown[] as readonly JsonValue[],
    location: info.location,
  })
  return id
}

export function longSessionMessageId(index: number): string {
  // Padding to one length makes the ids sort as text in the order of their indexes.
  return `msg_${String(index).padStart(26, '0')}`
}

export function describeMessage(index: number, created: number) {
  // Index 6 gives turn 2 and step 2, the second tool call.
  const [id, turn, step] = [longSessionMessageId(index), Math.floor(index / 4) + 1, index % 4]
  if (step === 0) return { id, type: 'user' as const, time: { created }, text: `Question ${turn}` }
  const time = { created, completed: created + 500 }
  const answer = { id, type: 'assistant' as const, time, agent: 'build', model: { providerID: 'demonstration', id: 'instant' } }
  if (step === 3) return { ...answer, finish: 'stop' as const, content: [{ type: 'text' as const, text: answerText(turn) }] }
  const output: [{ type: 'text'; text: string }] = [{ type: 'text', text: 'ok\n'.repeat(12) }]
  const state = { status: 'completed' as const, input: { command: `npm test -- part-${index}` }, content: output }
  return { ...answer, finish: 'tool-calls' as const, content: [{ type: 'tool' as const, id: `call_${index}`, name: 'shell', time, state }] }
}

/** No two neighbours are equally high. */
function answerText(turn: number): string {
  // Turn 7 gets four paragraphs of 3, 4, 5 and 1 sentences.
  const paragraphs = Array.from({ length: 1 + (turn % 4) }, (_, index) => sentence.repeat(1 + ((turn + index) % 5)))
  const code = turn % 3 === 0 ? [`\`\`\`ts\nexport const attempt = ${turn}\nawait upload(file, key)\n\`\`\``] : []
  return [`### Answer ${turn}`, ...paragraphs, ...code].join('\n\n')
}
