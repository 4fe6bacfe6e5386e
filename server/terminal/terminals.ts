import { stat } from 'node:fs/promises'
import { createTerminalSchema, type CreateTerminal } from '../../src/contract/terminal'
import { isSameOrBelow, resolveLinks } from '../files/paths'
import { HttpFailure } from '../http/failure'
import { variablesForFolders } from '../projects/project-variables'
import type { Services, Terminals } from '../services'
import { findShell, shellArguments } from './shells'
import { TerminalSession } from './terminal-session'
import { terminalVariables } from './terminal-variables'

const hour = 60 * 60_000
/** What an ended terminal printed can be read for so long. */
const timeToRead = hour
/** A window that is open says every now and then which terminals it wants. */
const timeToReturn = 24 * hour

/** Every terminal of this server. None outlives it. */
export class TerminalBook implements Terminals {
  readonly #sessions = new Map<string, TerminalSession>()
  readonly #starting = new Map<string, Promise<TerminalSession>>()
  readonly #sweep = setInterval(() => this.#forgetOld(), hour / 4).unref()
  readonly #endAtOnce = () => this.#sessions.forEach((session) => session.kill())

  constructor(private readonly services: Pick<Services, 'settings' | 'variables' | 'notices'>) {
    process.on('exit', this.#endAtOnce)
  }

  /** A repeated request, or one for an action that runs in this folder already, gets what is there. */
  async create(request: CreateTerminal): Promise<TerminalSession> {
    const { id, cwd, action } = request
    const key = action ? `${cwd}\0${action.id}` : id
    const isSameAction = ({ info }: TerminalSession) => action !== undefined && info.action?.id === action.id && info.status === 'running'
    const known = this.#starting.get(key) ?? this.#sessions.get(id) ?? this.list(cwd).find(isSameAction)
    if (known) return known
    const start = this.#start(request).finally(() => this.#starting.delete(key))
    this.#starting.set(key, start)
    return start
  }

  async #start(request: CreateTerminal): Promise<TerminalSession> {
    const { id, cwd, shell, isLoginShell, background, cols, rows, action } = createTerminalSchema.parse(request)
    const isFolder = await stat(cwd).then((found) => found.isDirectory(), () => false)
    if (!isFolder) throw new HttpFailure(400, `The folder ${cwd} does not exist.`)
    const variables = terminalVariables(await variablesForFolders(this.services, [cwd]), background)
    const file = findShell(shell)
    const options = shellArguments(file, { isLoginShell, command: action?.command })
    const session = new TerminalSession({ id, cwd, action: action ?? null, file, arguments: options, variables, cols, rows })
    // What the action's last run printed gives way to this one.
    if (action) for (const { info } of this.list(cwd)) if (info.action?.id === action.id) this.#sessions.delete(info.id)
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

  /** Forgets it at once; what runs in it may need a moment to end. */
  close(id: string): Promise<void> {
    const session = this.#sessions.get(id)
    if (!session) return Promise.resolve()
    this.#sessions.delete(id)
    this.#announce(session.info.cwd, id)
    // A command may have something to save.
    return session.info.action ? session.stop().then(() => session.close()) : session.close()
  }

  #announce(cwd: string, closedId?: string): void {
    this.services.notices.publish('morvalen:terminals-changed', { cwd, closedId })
  }

  async #listBelow(folder: string): Promise<TerminalSession[]> {
    const [place, ...places] = await Promise.all([folder, ...this.list().map(({ info }) => info.cwd)].map(resolveLinks))
    return this.list().filter((_session, index) => isSameOrBelow(places[index]!, place!))
  }

  async listCommandsBelow(folder?: string): Promise<string[]> {
    const sessions = folder === undefined ? this.list() : await this.#listBelow(folder)
    return [...new Set(sessions.flatMap((session) => session.listCommands()))]
  }

  async closeBelow(folder: string): Promise<void> {
    await Promise.all((await this.#listBelow(folder)).map(({ id }) => this.close(id)))
  }

  async closeAll(): Promise<void> {
    clearInterval(this.#sweep)
    await Promise.all([...this.#sessions.values()].map((session) => session.close()))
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
