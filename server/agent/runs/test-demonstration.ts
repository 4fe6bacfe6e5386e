/*
 * Runs the whole agent for a test: on a free port, over a small git project in a throwaway folder,
 * with a client and an event stream connected to it. What the stream delivers is recorded, handed
 * to the waiting listeners and, where it asks for permission or shows a form, answered without a
 * user, so that a run does not stall. A test drives conversations through the returned object and
 * closes it at the end, or the server and the folder stay behind. The functions after it read tool
 * calls and unfinished work out of a message list.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import {
  OpenCode,
  type FormAnswer,
  type FormField1,
  type OpenCodeClient,
  type PermissionReply,
  type SessionInfo,
  type SessionMessageAssistantTool,
  type SessionMessageInfo,
  type V2Event,
} from '@opencode/client'
import { readEventStream } from '../../opencode/link/event-reader'
import { startAgent } from '../start-agent'
import { changeWithGit } from '../tools/files/git'

// For tests only.

/** The whole agent with a project and a user's configuration in temporary folders. */
export type TestDemonstration = {
  client: OpenCodeClient
  url: string
  project: string
  userConfig: string
  events: V2Event[]
  /** What is answered to permission requests, by action; "always" for all others. */
  replies: Record<string, PermissionReply>
  /** Resolves with the first event, past or future, that fits. */
  until(fits: (event: V2Event) => boolean): Promise<V2Event>
  newSession(model?: string): Promise<SessionInfo>
  /** Sends a prompt or a command such as "/show edit", and waits until the session is idle. */
  play(prompt: string, session?: SessionInfo): Promise<{ session: SessionInfo; messages: SessionMessageInfo[] }>
  send(prompt: string, session: SessionInfo): Promise<void>
  /** Without those that only tell that a run has ended. */
  messages(sessionID: string): Promise<SessionMessageInfo[]>
  close(): Promise<void>
}

export async function openDemonstration(files: Record<string, string> = { 'README.md': '# Test\n' }): Promise<TestDemonstration> {
  // The system's temporary folder can be a symbolic link, as on macOS. The resolved path agrees
  // with what programs report as their working directory.
  const root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-agent-')))
  const project = join(root, 'project')
  const userConfig = join(root, 'config')
  await mkdir(userConfig)
  // The project folder comes into being with its first file, and the commit below needs something
  // to record, so `files` must hold at least one entry.
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(project, path)), { recursive: true })
    await writeFile(join(project, path), content)
  }
  await changeWithGit(project, ['init', '--quiet', '--initial-branch=main'])
  await changeWithGit(project, ['add', '.'])
  // The identity is passed along because git refuses to commit without one, and the machine may
  // have none configured.
  await changeWithGit(project, ['-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '--quiet', '--message=First'])

  // Set before the agent starts. It belongs to the whole process, so two demonstrations open at
  // once in one process share the later value.
  process.env.OPENCODE_CONFIG_DIR = userConfig
  const agent = await startAgent({ port: 0, dataDirectory: join(root, 'data'), secret: null, workingDirectory: project })
  // The path is encoded because a header cannot carry every character that a folder name can.
  const client = OpenCode.make({ baseUrl: agent.url, headers: { 'x-opencode-directory': encodeURIComponent(project) } })
  const events: V2Event[] = []
  const listeners = new Set<(event: V2Event) => void>()
  const replies: Record<string, PermissionReply> = {}

  const stopped = new AbortController()
  async function answer(event: V2Event): Promise<void> {
    if (event.type === 'permission.asked') {
      const { sessionID, id, action } = event.data
      // Looked up when the request arrives, so a test can change `replies` between two prompts.
      await client.permission.reply({ sessionID, requestID: id, decision: replies[action] ?? 'always' })
    }
    if (event.type === 'form.created') {
      const { sessionID, id, fields } = event.data.form
      await client.session.form.reply({ sessionID, formID: id, answer: Object.fromEntries(fields.flatMap(fillIn)) as FormAnswer })
    }
  }
  // The event is recorded before the listeners hear of it, and the answer is not awaited, so a
  // slow reply does not hold up the stream.
  const onEvent = (json: string) => {
    const event = JSON.parse(json) as V2Event
    events.push(event)
    for (const listener of listeners) listener(event)
    // What a stopped run has asked needs no answer any more.
    answer(event).catch(() => {})
  }
  // The published client needs a newer Node for this.
  await new Promise<void>((onOpen, reject) => {
    // Opening the stream settles the promise, so a later rejection, as on closing, changes
    // nothing. Waiting for it here means that the events of the first prompt are not missed.
    readEventStream({ url: agent.url, authorization: null }, { onOpen, onEvent, signal: stopped.signal }).catch(reject)
  })

  const self: TestDemonstration = {
    client,
    url: agent.url,
    project,
    userConfig,
    events,
    replies,
    // Nothing is awaited between the search and adding the listener, so no event slips through in
    // between. Past events count too: after several runs `fits` has to be narrow enough, by
    // session for example. If nothing ever fits, the promise stays pending.
    until(fits) {
      const past = events.find(fits)
      if (past) return Promise.resolve(past)
      return new Promise((resolve) => {
        const listener = (event: V2Event) => {
          if (!fits(event)) return
          listeners.delete(listener)
          resolve(event)
        }
        listeners.add(listener)
      })
    },
    newSession: (model = 'instant') =>
      client.session.create({ location: { directory: project }, model: { providerID: 'demonstration', id: model } }),
    async send(prompt, { id: sessionID }) {
      // "/show edit" becomes the command "show" with the text "edit", and "/page" gets an empty
      // text. The text may run over several lines. A slash followed by a space is sent as a
      // prompt.
      const command = /^\/(\S+)\s*(.*)$/s.exec(prompt)
      if (command) await client.session.command({ sessionID, name: command[1]!, text: command[2]! })
      else await client.session.prompt({ sessionID, text: prompt })
    },
    async play(prompt, given) {
      const session = given ?? (await self.newSession())
      await self.send(prompt, session)
      await client.session.wait({ sessionID: session.id })
      // The session is fetched again because the object from before the prompt does not show what
      // the run changed.
      return { session: await client.session.get({ sessionID: session.id }), messages: await self.messages(session.id) }
    },
    messages: async (sessionID) => {
      // Asks for at most 200 messages, oldest first. The idle ones count towards that limit, as
      // they are dropped afterwards.
      const { data } = await client.message.list({ sessionID, order: 'asc', limit: 200 })
      return data.filter(({ type }) => type !== 'idle')
    },
    async close() {
      // The stream ends first, then the agent, and the folder goes last, when the agent no longer
      // works in it.
      stopped.abort()
      await agent.close()
      await rm(root, { recursive: true, force: true, maxRetries: 3 })
    },
  }
  return self
}

/**
 * Keeps the order of the conversation; messages that are not from the assistant add nothing.
 */
export function toolCalls(messages: SessionMessageInfo[]): SessionMessageAssistantTool[] {
  return messages.flatMap((message) => (message.type === 'assistant' ? message.content : [])).filter((entry) => entry.type === 'tool')
}

/** Everything that still looks at work. Empty for a conversation that has come to rest. */
export function openEntries(messages: SessionMessageInfo[]): string[] {
  // An assistant message is open until it has a completion time, a compaction while it is running.
  // Both are listed by their id.
  const open = messages.flatMap((message) => {
    if (message.type === 'assistant' && message.time.completed === undefined) return [message.id]
    return message.type === 'compaction' && message.status === 'running' ? [message.id] : []
  })
  // Calls are listed as name and id, such as "shell call_1", beside the id of the message they
  // belong to. One unfinished call can therefore give two entries.
  const calls = toolCalls(messages).filter((call) => call.state.status === 'running' || call.state.status === 'streaming')
  return [...open, ...calls.map((call) => `${call.name} ${call.id}`)]
}

/** The first thing that each field takes. */
function fillIn(field: FormField1): [string, string | number | boolean | string[]][] {
  // The result is a list of pairs, so that a field without an answer can give none and vanish in
  // `flatMap`.
  switch (field.type) {
    case 'external':
      return []
    case 'boolean':
      return [[field.key, true]]
    case 'integer':
    case 'number':
      // A minimum of 0 is kept and gives 0; only a missing one gives 1.
      return [[field.key, field.minimum ?? 1]]
    case 'multiselect':
      return [[field.key, [field.options[0]!.value]]]
    case 'string':
      // A field with options takes the first one's value, such as "wheat" from wheat and rye. Only
      // without options does the format decide.
      return [[field.key, field.options?.[0]?.value ?? (field.format === 'email' ? 'baker@example.com' : 'An answer')]]
  }
}
