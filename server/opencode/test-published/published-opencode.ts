/*
 * Runs an HTTP server that plays an OpenCode with all its state in memory. `#answer` reads a
 * request, opens a stream for `/api/event`, and hands other calls but `/` to `answerCall`, which
 * checks them and picks a function from `#handlers`. Handlers change the shared sessions and
 * folders and tell of it through `#send`, which writes a checked event to every open stream. A
 * prompt starts `#work`, a scripted turn that can wait until a later call settles a permission or
 * form through `#replies`. Sessions and folders outlive a `stop`, so a second `start` finds them
 * again.
 */
import type {
  FormInfo,
  PermissionRequest,
  SessionInfo,
  SessionMessageAssistant,
  SessionMessageInfo,
  SessionMessageShell,
  ShellInfo,
  V2Event,
} from '@opencode/client'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { pause } from '../../../src/lib/pause'
import { answerCall, type Call, type Handler, PublishedError, publishEvent } from './published-calls'

// Another OpenCode than the demonstration agent, for tests: it keeps to the published schemas, and makes use of all that
// they leave open. Its clock is an hour slow and stands still while it works, its ids are in no order, it counts a message's
// texts together with everything else, and lists no prompt before the agent has it.

type EventType = V2Event['type']
/**
 * Ties the data of an event to its type, so that the compiler refuses a `#send` whose two
 * arguments don't belong together.
 */
type DataOf<Type extends EventType> = Extract<V2Event, { type: Type }>['data']
type Content = SessionMessageAssistant['content'][number]

/**
 * `info` is replaced as a whole when it changes. A message is changed in place instead: the step
 * that is being written holds the same object that lies in `messages`, so a listing shows its
 * progress.
 */
type Session = {
  info: SessionInfo
  messages: SessionMessageInfo[]
  forms: FormInfo[]
  permissions: PermissionRequest[]
  isAtWork: boolean
}

const model = { providerID: 'quarry', id: 'granite' }
const agent = 'build'
const tokens = { input: 1, output: 2, reasoning: 0, cache: { read: 0, write: 0 } }
/**
 * A prefix, an underscore and 32 random hex digits. `#finish` and `#runShell` swap the prefix to
 * give a message and its event the same digits, as in `evt_ab` and `msg_ab`.
 */
const newId = (prefix: string) => `${prefix}_${randomUUID().replaceAll('-', '')}`
const slowness = 3_600_000

export type Manner = {
  /** The release that it is. What came later is missing. */
  version: string
  /** It leaves out whatever it may. */
  isTerse: boolean
  /** In milliseconds, before each answer. */
  delay: number
}

export class PublishedOpenCode {
  /** Requests and answers that the schemas refuse. */
  readonly faults: string[] = []
  /**
   * Folders that were ever asked about. Dropping a folder doesn't take it out of here, so
   * `project.list` goes on naming it.
   */
  readonly #projects = new Set<string>()
  /** The MCP servers of each folder that it holds ready. They are gone with it. */
  readonly #folders = new Map<string, Map<string, 'connected' | 'disabled'>>()
  readonly #sessions = new Map<string, Session>()
  readonly #streams = new Set<ServerResponse>()
  /** What waits for an answer of the user, by the id of the request. */
  readonly #replies = new Map<string, (reply: unknown) => void>()
  readonly #manner: Manner
  #server = createServer()
  /**
   * Zero lets the system choose a free port at the first start. The chosen one is kept here for
   * later starts.
   */
  #port = 0
  /**
   * One count for all sessions. It goes up with each event, but `publishEvent` puts it only into
   * durable ones, so the numbers seen in one session rise with gaps.
   */
  #seq = 0
  /**
   * Moves only when a turn begins, when a step starts and with each tool call. Whatever happens in
   * between carries the same time.
   */
  #time = Date.now() - slowness

  constructor(manner: Partial<Manner> = {}) {
    this.#manner = { version: '2.3.0', isTerse: false, delay: 0, ...manner }
  }

  get address(): string {
    return `http://127.0.0.1:${this.#port}`
  }

  /** Starts again at the same address after `stop`. */
  async start(): Promise<this> {
    // A server is made at each start, because the one from the field has no request listener.
    this.#server = createServer((request, response) => void this.#answer(request, response))
    this.#server.listen(this.#port, '127.0.0.1')
    await once(this.#server, 'listening')
    this.#port = (this.#server.address() as AddressInfo).port
    return this
  }

  /** Ends it in the midst of whatever it does. */
  async stop(): Promise<void> {
    // Listening for the end comes before asking for it, so the event can't be missed. Open event
    // streams would keep the server from closing, which is why the connections are cut as well.
    const closed = once(this.#server, 'close')
    this.#server.close()
    this.#server.closeAllConnections()
    await closed
    // Nobody is told of this: the streams are gone. Without it, `session.active` would still list
    // these sessions as running after the next start.
    for (const session of this.#sessions.values()) session.isAtWork = false
  }

  /** The connection fails, and nothing else does. */
  breakStreams(): void {
    // Each stream leaves the set by its own `close` listener, set in `#openStream`.
    for (const stream of this.#streams) stream.destroy()
  }

  // ---- calls

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The request names only a path and a query, so it needs a base to become a URL.
    const url = new URL(request.url ?? '/', this.address)
    let body = ''
    for await (const chunk of request.setEncoding('utf8')) body += chunk
    // Streams are answered outside the schemas and without the delay.
    if (url.pathname === '/api/event') return this.#openStream(response)
    // Every Morvalen on this machine looks for web pages at all ports.
    if (url.pathname === '/') return void response.writeHead(404).end()
    const call = `${request.method} ${url.pathname}`
    // The manner brings the version and the terseness that `answerCall` needs.
    const answering = { ...this.#manner, handlers: this.#handlers, locate: (call: Call) => this.#locate(call) }
    await pause(this.#manner.delay)
    try {
      const answer = await answerCall(answering, { method: request.method ?? 'GET', url, body })
      if (answer.status === 400) this.faults.push(`${call}: ${JSON.stringify(answer.body)}`)
      // A published error may have the status 404 too, for example for an unknown session, but it
      // comes with a body and is no fault. A 404 without one means that the call doesn't exist, or
      // not yet in this version.
      if (answer.status === 404 && !answer.body) this.faults.push(`${call}: there is no such call`)
      const type = { 'content-type': 'application/json' }
      response.writeHead(answer.status, type).end(answer.body === undefined ? undefined : JSON.stringify(answer.body))
    } catch (error) {
      // Comes here when a handler's answer or event has not the published form, or when it throws
      // an error that is not published for the call. The client gets a bare 500, and the reason is
      // kept for the test.
      this.faults.push(`${call}: ${error instanceof Error ? error.message : String(error)}`)
      response.writeHead(500).end()
    }
  }

  #openStream(response: ServerResponse): void {
    this.#streams.add(response)
    response.on('close', () => this.#streams.delete(response))
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    // The first thing on a stream, written to this one alone and not through `#send`, so it takes
    // no sequence number.
    response.write(`data: ${JSON.stringify({ id: newId('evt'), type: 'server.connected', data: {} })}\n\n`)
  }

  /** The folder of a call is the one that its query names. */
  #locate({ query }: Call) {
    // A call without a location is about the folder `/`.
    const { directory = '/' } = (query.location ?? {}) as { directory?: string }
    this.#projects.add(directory)
    // Asking about a folder is enough to have it held ready. Callers rely on this when they read
    // `#folders` right after with `!`.
    if (!this.#folders.has(directory)) this.#folders.set(directory, new Map())
    return { directory }
  }

  /** Answers the same wherever it is asked. */
  #everywhere(data: unknown): Handler {
    // The data is made once, when the handlers are set up, and only the location differs from call
    // to call.
    return (call) => ({ location: this.#locate(call), data })
  }

  /** What works in a folder ends with what was held ready for it. */
  #drop({ query }: Call): void {
    const { directory = '/' } = (query.location ?? {}) as { directory?: string }
    // The folder is read from the query here and not through `#locate`, which would put it back at
    // once.
    this.#folders.delete(directory)
    for (const session of this.#sessions.values()) {
      // Sessions that are not at work are left as they are, since `#finish` does nothing for them.
      if (session.info.location.directory === directory) this.#finish(session, 'interrupted', 'shutdown')
    }
  }

  /**
   * Makes a handler that sets the status of a tool server, or removes the server when the status
   * is null. A server that this folder doesn't have ends the call with a published error.
   */
  #switchTool(status: 'connected' | 'disabled' | null): Handler {
    return (call) => {
      const { server = '' } = call.params
      const servers = this.#folders.get(this.#locate(call).directory)!
      if (!servers.has(server)) throw new PublishedError('McpServerNotFoundError', { server })
      if (status) servers.set(server, status)
      else servers.delete(server)
    }
  }

  /**
   * Gathers what waits for the user in all sessions of the folder that was asked about. The calls
   * for a single session read its own list instead.
   */
  #listRequests(kind: 'forms' | 'permissions'): Handler {
    return (call) => {
      const location = this.#locate(call)
      const sessions = [...this.#sessions.values()].filter(({ info }) => info.location.directory === location.directory)
      return { location, data: sessions.flatMap((session): unknown[] => session[kind]) }
    }
  }

  /**
   * The session that the path names. Throwing here ends the handler before it has changed or sent
   * anything.
   */
  #session({ params }: Call): Session {
    const session = this.#sessions.get(params.sessionID!)
    if (!session) throw new PublishedError('SessionNotFoundError', { sessionID: params.sessionID })
    return session
  }

  /**
   * These are set up before the constructor has stored the manner. So whatever depends on it, such
   * as the version, has to be read inside a function, when the call comes.
   */
  readonly #handlers: Record<string, Handler> = {
    'server.info': () => ({ version: this.#manner.version, pid: process.pid, urls: [this.address], paths: { tmp: '/tmp' } }),
    'location.get': (call) => {
      const { directory } = this.#locate(call)
      return { directory, project: { id: projectOf(directory), directory, canonical: directory } }
    },
    'debug.location': () => [...this.#folders.keys()].map((directory) => ({ directory })),
    'debug.location.evict': (call) => this.#drop(call),
    'project.list': () =>
      [...this.#projects].map((canonical) => {
        return {
          id: projectOf(canonical),
          canonical,
          time: { created: this.#time, updated: this.#time, active: this.#time },
          sandboxes: [],
        }
      }),
    'agent.list': this.#everywhere([describeAgent()]),
    'agent.get': this.#everywhere(describeAgent()),
    'model.list': this.#everywhere([describeModel()]),
    'model.default': this.#everywhere(describeModel()),
    'provider.list': this.#everywhere([describeProvider()]),
    'provider.get': this.#everywhere(describeProvider()),
    'command.list': this.#everywhere([{ name: 'count', description: 'Counts things' }]),
    'config.get': () => [],
    'vcs.get': this.#everywhere({ branch: { current: 'main', default: 'main' } }),
    ...Object.fromEntries(
      ['skill', 'plugin', 'reference', 'integration', 'shell', 'pty'].map((name) => [`${name}.list`, this.#everywhere([])]),
    ),
    'websearch.providers': this.#everywhere([]),
    'vcs.status': this.#everywhere([]),
    'vcs.diff': this.#everywhere([]),
    'fs.list': this.#everywhere([]),
    'fs.find': this.#everywhere([]),
    'worktree.list': () => [],
    'permission.saved.list': () => ({ data: [] }),
    'mcp.list': (call) => {
      const location = this.#locate(call)
      return { location, data: [...this.#folders.get(location.directory)!].map(([name, status]) => ({ name, status: { status } })) }
    },
    'mcp.add': (call) => {
      const { disabled } = call.body.config as { disabled?: boolean }
      this.#folders.get(this.#locate(call).directory)!.set(call.params.server!, disabled ? 'disabled' : 'connected')
    },
    'mcp.remove': this.#switchTool(null),
    'mcp.connect': this.#switchTool('connected'),
    'mcp.disconnect': this.#switchTool('disabled'),

    'session.list': ({ query }) => {
      // A map keeps the order of insertion, so the session that was created last comes first. All
      // of them fit in one page, with no cursor.
      const sessions = [...this.#sessions.values()].map(({ info }) => info).reverse()
      const { directory } = query
      return { data: directory ? sessions.filter(({ location }) => location.directory === directory) : sessions, cursor: {} }
    },
    'session.active': () => {
      const active = [...this.#sessions.values()].filter(({ isAtWork }) => isAtWork)
      return { data: Object.fromEntries(active.map(({ info }) => [info.id, { type: 'running' }])) }
    },
    'session.create': ({ body }) => ({ data: this.#create(body).info }),
    'session.get': (call) => ({ data: this.#session(call).info }),
    'session.remove': (call) => {
      const {
        info: { id: sessionID },
      } = this.#session(call)
      // The event goes out before the session is forgotten, because `#send` looks up the folder
      // there.
      this.#send('session.deleted', { sessionID })
      this.#sessions.delete(sessionID)
    },
    'session.update': (call) => {
      const session = this.#session(call)
      const { title } = call.body as { title?: string }
      // An update without a title changes nothing and sends no event.
      if (title === undefined) return
      session.info = { ...session.info, title }
      this.#send('session.renamed', { sessionID: session.info.id, title })
    },
    'session.fork': (call) => this.#fork(call),
    'session.switchAgent': () => undefined,
    'session.switchModel': () => undefined,
    'session.view': () => undefined,
    'session.prompt': (call) => this.#prompt(this.#session(call), call.body.text as string, call.body),
    'session.command': (call) => {
      const { name, text } = call.body as { name: string; text: string }
      if (name !== 'count') throw new PublishedError('CommandNotFoundError', { command: name })
      this.#prompt(this.#session(call), `Count ${text}`, {})
    },
    'session.shell': (call) => this.#runShell(this.#session(call), call.body),
    'session.interrupt': (call) => ({ interrupted: this.#finish(this.#session(call), 'interrupted') }),
    'session.diff': () => ({ data: [] }),
    'session.inbox.list': () => ({ data: [] }),
    'session.messages': (call) => this.#listMessages(call),
    'session.message': (call) => {
      const session = this.#session(call)
      return { data: session.messages[findMessage(session, call.params.messageID!)] }
    },
    'session.revert.stage': (call) => {
      const session = this.#session(call)
      const revert = { messageID: call.body.messageID as string }
      // Only checks that the message exists. `#prompt` later cuts the list at this message and
      // counts on finding it. Until then the messages stay listed, and `session.revert.clear` can
      // take the mark away again.
      findMessage(session, revert.messageID)
      session.info = { ...session.info, revert }
      this.#send('session.revert.staged', { sessionID: session.info.id, revert })
      return { data: revert }
    },
    'session.revert.clear': (call) => {
      const session = this.#session(call)
      session.info = withoutRevert(session.info)
      this.#send('session.revert.cleared', { sessionID: session.info.id })
    },

    'permission.request.list': this.#listRequests('permissions'),
    'session.permission.list': (call) => ({ data: this.#session(call).permissions }),
    'session.permission.reply': (call) => {
      const { requestID = '' } = call.params
      const session = this.#session(call)
      // A request can be answered once: it is taken off the list first, so a second reply finds
      // nothing and gets the published error.
      if (!session.permissions.some(({ id }) => id === requestID)) throw new PublishedError('PermissionNotFoundError', { requestID })
      session.permissions = session.permissions.filter(({ id }) => id !== requestID)
      const reply = call.body.decision as DataOf<'permission.replied'>['reply']
      this.#send('permission.replied', { sessionID: session.info.id, requestID, reply })
      // Lets the turn go on that waits in `#askPermission`. The event has been sent by then, so
      // streams hear of the reply before the text that follows from it.
      this.#replies.get(requestID)?.(reply)
    },
    'form.list': this.#listRequests('forms'),
    'session.form.list': (call) => ({ data: call.params.sessionID === 'global' ? [] : this.#session(call).forms }),
    'session.form.cancel': (call) => {
      const { session, formID } = this.#settleForm(call)
      this.#send('form.cancelled', { id: formID, sessionID: session.info.id })
      // A cancelled form counts as the answer null, and the turn goes on with "You chose null."
      this.#replies.get(formID)?.(null)
    },
    'session.form.reply': (call) => {
      const { session, formID } = this.#settleForm(call)
      const answer = call.body.answer as DataOf<'form.replied'>['answer']
      this.#send('form.replied', { id: formID, sessionID: session.info.id, answer })
      this.#replies.get(formID)?.(answer)
    },
  }

  /**
   * What cancelling and replying have in common: finds the form, takes it off the list and leaves
   * the event and the waiting turn to the caller.
   */
  #settleForm(call: Call) {
    const { formID = '' } = call.params
    const session = this.#session(call)
    if (!session.forms.some(({ id }) => id === formID)) throw new PublishedError('FormNotFoundError', { id: formID })
    session.forms = session.forms.filter(({ id }) => id !== formID)
    return { session, formID }
  }

  // ---- sessions

  #create({ id = newId('ses'), title, location }: Record<string, unknown>, messages: SessionMessageInfo[] = []): Session {
    const { directory = '/' } = (location ?? {}) as { directory?: string }
    const projectID = projectOf(directory)
    const info = {
      id,
      projectID,
      location: { directory },
      cost: 0,
      tokens,
      time: { created: this.#time, updated: this.#time },
      ...(title !== undefined && { title }),
    } as SessionInfo
    const session: Session = { info, messages, forms: [], permissions: [], isAtWork: false }
    // Has to come before the event, which takes its location from the stored session.
    this.#sessions.set(info.id, session)
    const { title: named } = info
    this.#send('session.created', {
      sessionID: info.id,
      projectID,
      location: { directory },
      slug: 'a-session',
      version: this.#manner.version,
      title: named,
    })
    return session
  }

  #fork(call: Call): object {
    const session = this.#session(call)
    const { info, messages } = session
    const { before } = call.body as { before?: string }
    // The message named by `before` is not copied: of a, b and c, a fork before b holds only a.
    // Without it the fork holds everything.
    const end = before === undefined ? messages.length : findMessage(session, before)
    // Copies get ids of their own, so a message id from the first session is not found in the
    // fork.
    const kept = messages.slice(0, end).map((message) => ({ ...message, id: newId('msg') }))
    return { data: this.#create({ title: `${info.title ?? 'Session'} (fork)`, location: info.location }, kept).info }
  }

  #listMessages(call: Call): object {
    const { messages } = this.#session(call)
    const { limit = '50', cursor } = call.query as { limit?: string; cursor?: string }
    // The cursor is the index where the previous page began. With 120 messages and a limit of 50,
    // the newest page holds 70 to 119 and gives the cursor 70, the next holds 20 to 69, and the
    // last 0 to 19 with no cursor.
    const end = cursor === undefined ? messages.length : Number(cursor)
    const start = Math.max(0, end - Number(limit))
    const isAscending = call.query.order === 'asc'
    // Ascending, the page is cut from the beginning of the list and carries no cursor. Otherwise
    // it is cut from the end and turned around, so that the newest message comes first.
    const page = isAscending ? messages.slice(0, Number(limit)) : messages.slice(start, end).reverse()
    return { data: page, cursor: start > 0 && !isAscending ? { next: String(start) } : {} }
  }

  /** `type` decides the form of `data`, which is checked before it goes out. */
  #send<Type extends EventType>(type: Type, data: DataOf<Type>, id = newId('evt')): void {
    // Makes the data what it would be after travelling: fields that are undefined, such as the
    // title of an unnamed session, are gone before the schemas see them.
    const plain = JSON.parse(JSON.stringify(data)) as object
    // The event of a new form has the session's id inside the form and not beside it.
    const sessionID = Reflect.get(plain, 'sessionID') ?? Reflect.get(Reflect.get(plain, 'form') ?? {}, 'sessionID')
    const location = this.#sessions.get(sessionID)?.info.location
    // Throws when the schemas refuse the event, and then no stream gets it. In a handler this
    // becomes a 500, in a turn it is caught where `#prompt` starts the work.
    const event = publishEvent({ id, created: this.#time, type, data: plain, ...(location && { location }) }, this.#seq++, this.#manner)
    for (const stream of this.#streams) stream.write(`data: ${JSON.stringify(event)}\n\n`)
  }

  // ---- work

  #prompt(session: Session, text: string, { id = newId('msg'), agents }: Record<string, unknown>): object {
    const { id: sessionID, revert } = session.info
    if (revert) {
      // A new prompt makes a staged revert final: the marked message and all after it are removed.
      // Of a, b and c with the mark on b, only a stays.
      session.messages.splice(session.messages.findIndex((message) => message.id === revert.messageID))
      session.info = withoutRevert(session.info)
      this.#send('session.revert.committed', { sessionID, to: revert.messageID })
    }
    const inboxID = id as string
    const payload = { text, ...(agents !== undefined && { agents: agents as never }) }
    this.#send('session.inbox.enqueued', { sessionID, inboxID, item: { type: 'user', payload, delivery: 'steer' } })
    // Not awaited, since a turn may wait for the user. It still runs up to its first wait before
    // the next line, so its first events go out ahead of the answer to the prompt.
    void this.#work(session, inboxID, payload).catch((error: unknown) => this.faults.push(String(error)))
    return { data: { id: inboxID, sessionID, time: { created: this.#time }, type: 'user', payload, delivery: 'steer' } }
  }

  async #work(session: Session, inboxID: string, payload: { text: string }): Promise<void> {
    const { id: sessionID } = session.info
    session.isAtWork = true
    // At least one millisecond later than before, even when two turns begin within the same one.
    this.#time = Math.max(this.#time + 1, Date.now() - slowness)
    this.#send('session.execution.started', { sessionID })
    this.#send('session.inbox.delivered', { sessionID, inboxID })
    // From here on the prompt is listed as a message, under the id that it had in the inbox.
    session.messages.push({ id: inboxID, type: 'user', time: { created: this.#time }, ...payload })
    const step = this.#begin(session)
    step.think('Let me see.')
    step.say(`You said: ${payload.text}.`)
    // Words in the prompt choose what happens. With both "permission" and "question" in it, the
    // permission is asked first and the form appears only after the reply.
    if (/permission/i.test(payload.text)) await this.#askPermission(session, step)
    if (/question/i.test(payload.text)) step.say(`You chose ${JSON.stringify(await this.#askQuestion(session))}.`)
    // Goes on until it is stopped.
    if (/wait/i.test(payload.text)) return
    step.call({ path: 'README.md' }, 'Harbor')
    // A model may well give two calls the same id.
    step.call({ path: 'LICENSE' }, 'Free')
    step.say('That is all.')
    step.end()
    this.#finish(session, 'succeeded')
  }

  /** Tells whether there was anything to end. */
  #finish(session: Session, outcome: 'succeeded' | 'interrupted', reason: 'user' | 'shutdown' = 'user'): boolean {
    // Keeps a turn from being ended twice, for example by an interrupt that comes after it has
    // succeeded.
    if (!session.isAtWork) return false
    const { id: sessionID } = session.info
    session.isAtWork = false
    const id = newId('evt')
    // A shutdown leaves no trace in the session: no outcome and no idle message, just the event.
    if (reason !== 'shutdown') {
      session.info = { ...session.info, outcome, time: { ...session.info.time, updated: this.#time, idle: this.#time } }
      // The idle message and the event that ends the turn share the digits of their id.
      session.messages.push({ id: id.replace('evt', 'msg'), type: 'idle', time: { created: this.#time }, outcome })
    }
    if (outcome === 'succeeded') this.#send('session.execution.succeeded', { sessionID }, id)
    else this.#send('session.execution.interrupted', { sessionID, reason }, id)
    return true
  }

  /** One message of the agent: what it holds, and the events that tell of it. */
  #begin({ info: { id: sessionID }, messages }: Session) {
    const content: Content[] = []
    const message: SessionMessageAssistant = { id: newId('msg'), type: 'assistant', time: { created: this.#time }, agent, model, content }
    messages.push(message)
    const scope = { sessionID, assistantMessageID: message.id }
    // The event comes when the model begins to answer, and tells when it was asked.
    const started = this.#time
    // Sets the event's own time apart from `started`: if the model was asked at 100, the event is
    // created at 103 and says 100.
    this.#time += 3
    this.#send('session.step.started', { ...scope, agent, model, started })
    const write = (type: 'text' | 'reasoning', text: string) => {
      const entry = { type, text: '', ...(type === 'reasoning' && { time: { created: this.#time, completed: this.#time } }) }
      // The place in the content, where reasoning and tool calls count as well. In a turn without
      // requests the reasoning is 0, the first text 1, the two calls 2 and 3, and the last text 4.
      const ordinal = content.push(entry) - 1
      this.#send(`session.${type}.started`, { ...scope, ordinal })
      // Splits behind each space and loses nothing: "Let me see." goes out as "Let ", "me " and
      // "see.", which together give the text of the closing event.
      for (const delta of text.split(/(?<= )/)) {
        entry.text += delta
        this.#send(`session.${type}.delta`, { ...scope, ordinal, delta })
      }
      this.#send(`session.${type}.ended`, { ...scope, ordinal, text })
    }
    return {
      think: (text: string) => write('reasoning', text),
      say: (text: string) => write('text', text),
      call: (input: Record<string, unknown>, output: string) => {
        const call = { ...scope, id: 'call_0' }
        const answer = [{ type: 'text' as const, text: output }]
        // The clock is moved on first, so all three times are the same, one later than before the
        // call.
        const time = { created: ++this.#time, ran: this.#time, completed: this.#time }
        this.#send('session.tool.input.started', { ...call, name: 'read' })
        this.#send('session.tool.input.ended', { ...call, text: JSON.stringify(input) })
        this.#send('session.tool.called', { ...call, input, executed: false })
        this.#send('session.tool.success', { ...call, content: answer, executed: false } as DataOf<'session.tool.success'>)
        const state = { status: 'completed', input, content: answer } as const
        // The call enters the message when it is complete. No request can come in between, as
        // nothing here waits.
        content.push({ type: 'tool', id: call.id, name: 'read', executed: false, state, time } as unknown as Content)
      },
      end: () => {
        // Changes the listed message itself. Until this happens it has no completion time, by
        // which a reader can tell that it is unfinished.
        Object.assign(message, { finish: 'stop', cost: 0, tokens, time: { ...message.time, completed: this.#time } })
        this.#send('session.step.ended', { ...scope, finish: 'stop', cost: 0, tokens })
      },
    }
  }

  async #askPermission(session: Session, step: { say(text: string): void }): Promise<void> {
    const request = { id: newId('per'), sessionID: session.info.id, action: 'shell', resources: ['make'] } as PermissionRequest
    session.permissions.push(request)
    // The function that settles the promise is stored before the event goes out, so a reply can't
    // arrive too early to be heard.
    const reply = new Promise((resolve) => this.#replies.set(request.id, resolve))
    this.#send('permission.asked', request)
    step.say(`The answer was ${String(await reply)}.`)
  }

  #askQuestion(session: Session): Promise<unknown> {
    const options = ['Red', 'Blue'].map((label) => ({ value: label, label }))
    const form = {
      id: newId('frm'),
      sessionID: session.info.id,
      title: 'Which colour?',
      fields: [{ key: 'colour', type: 'string', title: 'Which colour?', options }],
    } as unknown as FormInfo
    session.forms.push(form)
    const reply = new Promise((resolve) => this.#replies.set(form.id, resolve))
    this.#send('form.created', { form } as DataOf<'form.created'>)
    // Settles with the answer as it was sent, for example `{"colour":"Red"}`, which `#work` writes
    // into its text as JSON.
    return reply
  }

  /**
   * Runs nothing: the output is made up from the command, so `make` gives "ran make". Both events
   * are sent before the call is answered, and the session doesn't count as at work.
   */
  #runShell({ info: { id: sessionID, location }, messages }: Session, { id = newId('msg'), command }: Record<string, unknown>): void {
    const shell = {
      id: newId('sh'),
      status: 'running',
      command,
      cwd: location.directory,
      shell: 'sh',
      file: '/dev/null',
      metadata: {},
      time: { started: this.#time },
    } as ShellInfo
    const message = { id, type: 'shell', time: { created: this.#time }, shellID: shell.id, command, status: 'running' }
    messages.push(message as SessionMessageShell)
    // The event takes its id from the message, so a client that names `msg_1` sees `evt_1`.
    this.#send('session.shell.started', { sessionID, shell }, (id as string).replace('msg', 'evt'))
    const output = { output: `ran ${String(command)}`, cursor: 4, size: 4, truncated: false }
    Object.assign(message, { status: 'exited', exit: 0, output, time: { created: this.#time, completed: this.#time } })
    // The end is told with a copy of the shell, with the changed status and the exit code.
    this.#send('session.shell.ended', { sessionID, shell: { ...shell, status: 'exited', exit: 0 }, output })
  }
}

/**
 * Gives the index and not the message, because a fork needs the place to cut. An unknown id throws
 * and so never comes back as -1.
 */
function findMessage({ info, messages }: Session, messageID: string): number {
  const index = messages.findIndex(({ id }) => id === messageID)
  if (index < 0) throw new PublishedError('MessageNotFoundError', { sessionID: info.id, messageID })
  return index
}

/**
 * Returns a copy without the field, not one where it is undefined. The given info stays as it is.
 */
function withoutRevert({ revert: _revert, ...info }: SessionInfo): SessionInfo {
  return info
}

function projectOf(directory: string): string {
  // Made from the folder alone, so sessions, projects and locations agree on the id without a
  // table.
  return `project of ${directory}`
}

function describeAgent(): object {
  const request = { settings: {}, headers: {}, body: {} }
  return { id: agent, name: 'Build', request, mode: 'primary', hidden: false, permissions: [] }
}

function describeModel(): object {
  return {
    id: model.id,
    modelID: model.id,
    providerID: model.providerID,
    name: 'Granite',
    capabilities: { tools: true, input: ['text'], output: ['text'] },
    variants: [],
    time: { released: 0 },
    cost: [],
    status: 'active',
    enabled: true,
    limit: { context: 100_000, output: 10_000 },
  }
}

function describeProvider(): object {
  return { id: model.providerID, name: 'Quarry', activation: 'auto', package: '' }
}
