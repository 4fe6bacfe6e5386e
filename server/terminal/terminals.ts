import { stat } from 'node:fs/promises'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { createTerminalSchema, type CreateTerminal } from '../../src/contract/terminal'
import { isSameOrBelow, resolveLinks } from '../files/paths'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { refuseSpaceFolder } from '../spaces/refusals'
import { findShell, shellArguments } from './shells'
import { TerminalSession } from './terminal-session'
import { terminalVariables } from './terminal-variables'

const hour = 60 * 60_000
/** What an ended terminal printed can be read for so long. */
const timeToRead = hour
/** A window that is open says every now and then which terminals it wants. */
const timeToReturn = 24 * hour

/** Terminals in isolated spaces, whose programs run elsewhere. */
type SpaceTerminals = {
  /** What opens a shell there, or runs this command. Null for a folder of this machine. */
  findShell(folder: string, terminalId: string, command?: string): Promise<{ file: string; arguments: string[] } | null>
  listTerminalCommands(spaceId: string, terminalId: string): Promise<string[]>
  endTerminal(spaceId: string, terminalId: string, signal: 'HUP' | 'TERM'): Promise<void>
}

/** What the other rooms know of the terminals. */
export type Terminals = {
  /** What runs in terminals in and below this folder, by name. */
  listCommandsBelow(folder: string): Promise<string[]>
  /** Ends them, with all that runs in them. */
  closeBelow(folder: string): Promise<void>
}

/** Every terminal of this server. None outlives it. */
export class TerminalBook implements Terminals {
  readonly #sessions = new Map<string, TerminalSession>()
  readonly #starting = new Map<string, Promise<TerminalSession>>()
  /** Nobody sees them any more, but something in them may still run. */
  readonly #ending = new Map<TerminalSession, Promise<void>>()
  readonly #sweep = setInterval(() => this.#forgetOld(), hour / 4).unref()
  readonly #endAtOnce = () => this.#all.forEach((session) => session.kill())
  #isClosed = false

  constructor(private readonly services: Pick<Services, 'notices'> & { findSpaces?: () => SpaceTerminals | undefined }) {
    process.on('exit', this.#endAtOnce)
  }

  get #all(): TerminalSession[] {
    return [...this.#sessions.values(), ...this.#ending.keys()]
  }

  /** A repeated request, or one for an action that runs in this folder already, gets what is there. `variables`: those of its project. */
  async create(request: CreateTerminal, variables: Readonly<Record<string, string>> = {}): Promise<TerminalSession> {
    const { id, cwd, action } = request
    const key = action ? `${cwd}\0${action.id}` : id
    const isSameAction = ({ info }: TerminalSession) => action !== undefined && info.action?.id === action.id && info.status === 'running'
    const known = this.#starting.get(key) ?? this.#sessions.get(id) ?? this.list(cwd).find(isSameAction)
    if (known) return known
    const start = this.#start(request, variables).finally(() => this.#starting.delete(key))
    this.#starting.set(key, start)
    return start
  }

  async #start(request: CreateTerminal, own: Readonly<Record<string, string>>): Promise<TerminalSession> {
    const { id, cwd, shell, isLoginShell, background, cols, rows, action } = createTerminalSchema.parse(request)
    const inSpace = await this.services.findSpaces?.()?.findShell(cwd, id, action?.command)
    if (!inSpace) refuseSpaceFolder(cwd)
    const isFolder =
      inSpace ||
      (await stat(cwd).then(
        (found) => found.isDirectory(),
        () => false,
      ))
    if (!isFolder) throw new HttpFailure(400, `The folder ${cwd} does not exist.`, { code: 'folder-gone' })
    const variables = terminalVariables(own, background)
    const file = inSpace?.file ?? findShell(shell)
    const options = inSpace?.arguments ?? shellArguments(file, { isLoginShell, command: action?.command })
    // What the action's last run left gives way to this one, which may need the same port.
    const isEarlier = ({ info }: TerminalSession) => action !== undefined && info.cwd === cwd && info.action?.id === action.id
    await Promise.all(this.#all.filter(isEarlier).map((session) => this.#end(session)))
    if (this.#isClosed) throw new HttpFailure(503, 'The server is about to end.')
    const session = new TerminalSession({ id, cwd, action: action ?? null, file, arguments: options, variables, cols, rows })
    this.#sessions.set(id, session)
    this.#announce(cwd)
    void session.ended.then(() => this.#sessions.has(id) && this.#announce(cwd))
    return session
  }

  find(id: string): TerminalSession | undefined {
    return this.#sessions.get(id)
  }

  /** Somebody is still there for them, without looking. */
  touch(): void {
    for (const session of this.#sessions.values()) session.wantedAt = Date.now()
  }

  /** Of one folder, or of all. */
  list(cwd?: string): TerminalSession[] {
    return [...this.#sessions.values()].filter(({ info }) => (cwd === undefined || info.cwd === cwd) && isListed(info))
  }

  /** Resolves when its command has ended. In a space that may go on when what shows it here is gone. */
  async stop(id: string): Promise<void> {
    const session = this.#sessions.get(id)
    await session?.stop()
    if (session) await this.#endInSpace(session)
  }

  /** Forgets it at once; what runs in it may need a moment to end. */
  close(id: string): Promise<void> {
    const session = this.#sessions.get(id)
    if (!session) return Promise.resolve()
    this.#announce(session.info.cwd, id)
    return this.#end(session)
  }

  #end(session: TerminalSession): Promise<void> {
    this.#sessions.delete(session.id)
    const known = this.#ending.get(session)
    if (known) return known
    // A command may have something to save.
    const stopped = session.info.action ? session.stop() : Promise.resolve()
    const end = stopped
      .then(() => Promise.all([session.close(), this.#endInSpace(session)]))
      .then(() => {})
      .finally(() => this.#ending.delete(session))
    this.#ending.set(session, end)
    return end
  }

  async #endInSpace({ info: { id, cwd, action } }: TerminalSession): Promise<void> {
    const spaceId = spaceIdOfDirectory(cwd)
    const spaces = this.services.findSpaces?.()
    if (spaceId) await spaces?.endTerminal(spaceId, id, action ? 'TERM' : 'HUP').catch(() => {})
  }

  #announce(cwd: string, closedId?: string): void {
    this.services.notices.publish('morvalen:terminals-changed', { cwd, closedId })
  }

  async #listBelow(folder: string): Promise<TerminalSession[]> {
    // Terminals come and go meanwhile.
    const sessions = this.list()
    const [place, ...places] = await Promise.all([folder, ...sessions.map(({ info }) => info.cwd)].map(resolveLinks))
    return sessions.filter((_session, index) => isSameOrBelow(places[index]!, place!))
  }

  async listCommandsBelow(folder?: string): Promise<string[]> {
    const sessions = folder === undefined ? this.list() : await this.#listBelow(folder)
    return [...new Set((await Promise.all(sessions.map((session) => this.#listCommands(session)))).flat())]
  }

  async listCommandsIn(id: string): Promise<string[]> {
    const session = this.#sessions.get(id)
    return session ? this.#listCommands(session) : []
  }

  async #listCommands(session: TerminalSession): Promise<string[]> {
    const { id, cwd, status, action } = session.info
    const spaceId = spaceIdOfDirectory(cwd)
    const spaces = this.services.findSpaces?.()
    if (!spaceId || !spaces || action || status === 'exited') return session.listCommands()
    // Where nobody can look, its shell counts as at work: else the space might be stopped as unused.
    return spaces.listTerminalCommands(spaceId, id).catch(() => ['bash'])
  }

  async closeBelow(folder: string): Promise<void> {
    await Promise.all((await this.#listBelow(folder)).map(({ id }) => this.close(id)))
  }

  async closeAll(): Promise<void> {
    this.#isClosed = true
    clearInterval(this.#sweep)
    await Promise.all(this.#all.map((session) => session.close()))
    process.off('exit', this.#endAtOnce)
  }

  #forgetOld(): void {
    for (const { id, info, isFollowed, wantedAt } of this.#sessions.values()) {
      if (isFollowed) continue
      const longest = info.status === 'running' ? timeToReturn : timeToRead
      if (Date.now() - wantedAt > longest) void this.close(id)
    }
  }
}

function isListed({ status, action }: TerminalSession['info']): boolean {
  return status === 'running' || action !== null
}
