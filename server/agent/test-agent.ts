/*
 * Opens the real agent with a fixed catalogue and a player that the test passes in, by default one
 * that echoes the input, and sends it requests over HTTP. A test makes a temporary folder, opens
 * an agent on it and talks to it through `call`; closing the agent and removing the folder are
 * left to the test.
 */
import type { AgentInfo, ModelRef } from '@opencode/client'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openAgent, type RunningAgent } from './agent'
import type { CreateCatalog, RunPlayer } from './kernel'

// For tests only: the kernel with a catalogue of one agent and a player that each test writes itself.

const noUsage = { cost: 0.01, tokens: { input: 10, output: 5, reasoning: 0, cache: { read: 0, write: 0 } } }
const model: ModelRef = { providerID: 'test', id: 'model' }
const agents: AgentInfo[] = [
  {
    id: 'build',
    name: 'Build',
    mode: 'primary',
    hidden: false,
    request: { settings: {}, headers: {}, body: {} },
    permissions: [
      { action: '*', resource: '*', effect: 'allow' },
      { action: 'shell', resource: '*', effect: 'ask' },
    ],
  },
]

const createCatalog: CreateCatalog = () => ({
  enterRoutes() {},
  agents: async () => agents,
  defaultAgent: async () => 'build',
  defaultModel: async () => model,
  providerComplaint: async () => null,
  // `say` with the arguments `hello` becomes `Say hello`; any other name gives null.
  expandCommand: async (_directory, name, args) => (name === 'say' ? { text: `Say ${args}` } : null),
  skill: async () => null,
  startShell: () => Promise.reject(new Error('There is no shell here')),
  close: async () => {},
})

/** Answers with one step that repeats what was said. */
export const echo: RunPlayer = async (run) => {
  // The text events need the message id that the step hands out, and ordinal 0 ties the three to
  // the same piece of text. The whole input goes out as one delta.
  const { messageID, end } = await run.startStep()
  const at = { assistantMessageID: messageID, ordinal: 0 }
  run.emit('session.text.started', at)
  run.emit('session.text.delta', { ...at, delta: run.input.text })
  run.emit('session.text.ended', { ...at, text: run.input.text })
  await end({ finish: 'stop', ...noUsage })
}

export function openTestAgent(dataDirectory: string, play: RunPlayer = echo): Promise<RunningAgent> {
  // Port 0 lets the system pick a free one, so several agents can run side by side. `call` sends
  // no credentials, which fits the missing secret.
  return openAgent({ port: 0, dataDirectory, secret: null, workingDirectory: dataDirectory }, { play, createCatalog })
}

export async function temporaryFolder(): Promise<{ path: string; remove(): Promise<void> }> {
  const path = await mkdtemp(join(tmpdir(), 'mv-agent-'))
  return { path, remove: () => rm(path, { recursive: true, force: true, maxRetries: 3 }) }
}

/** A call the test makes as any client would. Rejects with the answer's tag when it is refused. */
export async function call<Answer = undefined>(agent: { url: string }, method: string, path: string, body?: object): Promise<Answer> {
  const response = await fetch(agent.url + path, {
    method,
    ...(body && { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } }),
  })
  const text = await response.text()
  // An empty body gives undefined. One that is not JSON throws here already, before the status is
  // looked at.
  const answer = text ? JSON.parse(text) : undefined
  if (!response.ok) throw new Error(`${response.status} ${answer?._tag ?? text}`)
  // `{ data: [1] }` gives `[1]`. Where `data` is null or absent, the whole answer comes back.
  return answer?.data ?? answer
}
