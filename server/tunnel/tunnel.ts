import { access } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { z } from 'zod'
import { readSetting, type SettingKey } from '../../src/contract/settings'
import { type TunnelMode, type TunnelStart, tunnelStart } from '../../src/contract/tunnel'
import { oneAtATime } from '../../src/lib/in-turn'
import { pause } from '../../src/lib/pause'
import type { AccessControl } from '../access/authority'
import { hashSecret, makeSecret } from '../access/secrets'
import { HttpFailure } from '../http/failure'
import { findProgram } from '../processes/find-program'
import type { Environment } from '../environment'
import type { Log } from '../log'
import type { Services } from '../services'
import type { SettingsFile } from '../settings/settings-file'
import { JsonFile } from '../storage/json-file'
import { findArrival } from './find-arrival'
import { runProvider } from './provider-process'
import { normalizeHostname, providers, type TunnelPlan } from './providers'

/** How long a provider may take until it names the public address. */
const longestStart = 45_000

/** Providers finish what they are passing on. Nobody waits longer for that: nothing answers them any more. */
const longestFarewell = 2_000

/** A provider of tests and demonstrations, without a program: its tunnel leads from this machine to this machine. */
const ownProvider = 'local'

const tunnelFile = z.object({
  /** Stays the same, since people enter it in configurations of their own. */
  localPort: z.number().nullable(),
  /** The providers' tokens, by the preset's id. */
  tokens: z.record(z.string(), z.string()),
  /** What runs, for a restart of this server. Tokens aren't among it. */
  running: tunnelStart.nullable(),
})
type TunnelFile = z.output<typeof tunnelFile>

type Running = {
  provider: string
  mode: TunnelMode
  address: string
  localPort: number
  link: { token: string; expiresAt: number | null }
  end(): Promise<void>
}

type Options = Pick<Services, 'openPort' | 'reach'> & { environment: Environment; settings: SettingsFile; access: AccessControl; log: Log }

/** The way by which this server can be reached from the whole internet. */
export type PublicTunnel = {
  /** While it stands. */
  address(): string | null
}

/** One way from the whole internet to this server. Whoever comes by it needs its link, or the token of a paired device. */
export class Tunnel implements PublicTunnel {
  #running: Running | null = null
  /** Of the last tunnel, if its program has ended by itself. */
  #lastWords: string | undefined
  /** Ends the tunnel that does not stand yet. */
  #starting: AbortController | null = null
  readonly #inTurn = oneAtATime()
  readonly #closing = new AbortController()

  private constructor(
    private readonly options: Options,
    private readonly file: JsonFile<TunnelFile>,
  ) {
    options.reach.add(() => (this.#running ? [{ type: 'tunnel', url: this.#running.address }] : []))
  }

  static async open(options: Options): Promise<Tunnel> {
    const nothing: TunnelFile = { localPort: null, tokens: {}, running: null }
    const path = join(options.environment.dataDirectory, 'tunnel.json')
    return new Tunnel(options, await JsonFile.open(path, nothing, (raw) => tunnelFile.parse(raw)))
  }

  address(): string | null {
    return this.#running?.address ?? null
  }

  get running(): Readonly<Running> | null {
    return this.#running
  }

  get lastWords(): string | undefined {
    return this.#lastWords
  }

  get localPort(): number {
    return this.#running?.localPort ?? this.file.value.localPort ?? this.options.environment.port + 1
  }

  get isForbidden(): boolean {
    return this.options.environment.policy?.networkAccessBlocked ?? false
  }

  get tokenPresetIds(): string[] {
    return Object.keys(this.file.value.tokens)
  }

  findProgram(provider: string): string | undefined {
    const { tunnelProgramsFolder } = this.options.environment
    const name = providers.get(provider)?.program
    return name && findProgram(name, tunnelProgramsFolder ? [tunnelProgramsFolder] : [])
  }

  isAvailable(provider: string): boolean {
    return provider === ownProvider || this.findProgram(provider) !== undefined
  }

  setting<Key extends SettingKey>(key: Key) {
    return readSetting(this.options.settings.read(), key)
  }

  /** Ends the tunnel that runs, with its links and guests. Answers how many there were; null: there was no tunnel. */
  start(wish: TunnelStart): Promise<{ links: number; guests: number } | null> {
    return this.#inTurn(async () => {
      const plan = await this.#plan(wish)
      const { running } = this.file.value
      const former = await this.#end()
      try {
        await this.#begin(wish, plan)
      } catch (error) {
        // Whoever came by the former tunnel has no other way back.
        if (former && running) void this.#inTurn(() => this.#beginAgain(running))
        throw error
      }
      return former
    })
  }

  stop(): Promise<unknown> {
    this.#starting?.abort()
    return this.#inTurn(() => this.#end())
  }

  /** The former link lets nobody in any more. Those who came by it stay. */
  renewLink(): Running['link'] {
    if (!this.#running) throw new HttpFailure(409, 'There is no tunnel any more.', { code: 'tunnel-ended' })
    return (this.#running.link = this.#makeLink())
  }

  /** The cookie of a new guest; null when the link is not or no longer valid. */
  async admit(token: string): Promise<{ cookie: string; maxAge: number } | null> {
    const link = this.#running?.link
    const isValid = link && hashSecret(link.token) === hashSecret(token) && (link.expiresAt ?? Infinity) > Date.now()
    return isValid ? this.options.access.signIns.beginAsGuest(this.setting('tunnelSessionTtlMs')) : null
  }

  async changeToken(presetId: string, token: string | null): Promise<void> {
    await this.file.change(({ tokens, ...value }) => {
      const { [presetId]: _former, ...others } = tokens
      return { ...value, tokens: token === null ? others : { ...others, [presetId]: token } }
    })
  }

  /** After a restart somebody far away may have no other way back. After any other start nothing is public unasked. */
  resume(): Promise<void> {
    return this.#inTurn(async () => {
      const { running } = this.file.value
      if (running && this.options.environment.isRestart) await this.#beginAgain(running)
      if (!this.#running) await this.#forget()
    })
  }

  async #beginAgain(wish: TunnelStart): Promise<void> {
    try {
      await this.#begin(wish, await this.#plan(wish))
    } catch (error) {
      this.options.log.warn('tunnel', 'The tunnel could not be started again', error)
    }
  }

  close(): Promise<void> {
    this.#closing.abort()
    return this.#inTurn(() => this.#running?.end())
  }

  /** What the provider needs. Refuses before anything else has changed. */
  async #plan({ provider, mode, ...wish }: TunnelStart): Promise<Omit<TunnelPlan, 'localPort'>> {
    if (this.isForbidden) throw new HttpFailure(403, 'The administrator of this machine allows no tunnels.', { code: 'tunnels-forbidden' })
    if (provider !== ownProvider && !providers.has(provider))
      throw new HttpFailure(400, `There is no tunnel provider called "${provider}".`)
    if (!this.isAvailable(provider))
      throw new HttpFailure(501, `${providers.get(provider)?.program} is not installed on the machine of this server.`, {
        code: 'program-missing',
        program: providers.get(provider)?.program,
      })
    const plan = { mode, hostname: '', token: '', configPath: '' }
    if (mode === 'managed-remote') {
      const presetId = wish.managedRemoteTunnelPresetId ?? ''
      plan.hostname = normalizeHostname(wish.managedRemoteTunnelHostname ?? '')
      const { tokens } = this.file.value
      plan.token = wish.managedRemoteTunnelToken?.trim() || (Object.hasOwn(tokens, presetId) ? tokens[presetId]! : '')
      if (!plan.hostname) throw new HttpFailure(400, 'The tunnel needs a hostname such as desk.example.org.')
      if (!plan.token) throw new HttpFailure(400, 'Managed remote tunnel token is required', { code: 'tunnel-token-missing' })
      if (presetId) await this.changeToken(presetId, plan.token)
    }
    if (mode === 'managed-local') {
      plan.configPath = (wish.configPath ?? '').trim().replace(/^~(?=[/\\])/, homedir())
      const isThere =
        isAbsolute(plan.configPath) &&
        (await access(plan.configPath).then(
          () => true,
          () => false,
        ))
      if (!isThere) throw new HttpFailure(400, 'The configuration file of the tunnel was not found.', { code: 'file-not-found' })
    }
    return plan
  }

  async #begin(wish: TunnelStart, plan: Omit<TunnelPlan, 'localPort'>): Promise<void> {
    const { provider, mode } = wish
    // A port of its own tells strangers from the people of this machine, whatever the provider does to their requests.
    const door = await this.options.openPort(this.localPort, 'tunnel').catch(() => this.options.openPort(0, 'tunnel'))
    const stopping = (this.#starting = new AbortController())
    const signal = AbortSignal.any([stopping.signal, this.#closing.signal])
    let ended = Promise.resolve('')
    this.#lastWords = undefined
    const end = async () => {
      stopping.abort()
      await Promise.all([door.close(), Promise.race([ended, pause(longestFarewell)])])
    }
    try {
      const { managedRemoteTunnelToken: _secret, ...running } = wish
      await this.file.change((value) => ({ ...value, localPort: door.port, running }))
      let address = `http://localhost:${door.port}`
      if (provider !== ownProvider) {
        const run = this.#runProvider(provider, { ...plan, localPort: door.port }, signal)
        ended = run.ended
        address = await run.address
        if (mode !== 'quick') await this.#checkArrival(address, door.port, signal)
      }
      const tunnel = { provider, mode, address, localPort: door.port, link: this.#makeLink(), end }
      this.#running = tunnel
      void ended.then((lastWords) => {
        if (provider === ownProvider || signal.aborted || this.#running !== tunnel) return
        this.options.log.warn('tunnel', 'The program of the tunnel has ended')
        this.#lastWords = lastWords
        void this.stop()
      })
    } catch (error) {
      const isCalledOff = stopping.signal.aborted
      await end()
      await this.#forget()
      throw isCalledOff ? new HttpFailure(409, 'The tunnel was stopped before it stood.', { code: 'stopped' }) : error
    } finally {
      this.#starting = null
    }
  }

  #runProvider(name: string, plan: TunnelPlan, signal: AbortSignal) {
    const provider = providers.get(name)!
    const run = runProvider({
      ...provider.command(plan),
      program: this.findProgram(name)!,
      findAddress: (said) => provider.findAddress(said, plan),
      signal,
    })
    const limit = new Promise<never>((_, reject) => {
      const giveUp = () =>
        reject(
          new HttpFailure(504, 'The tunnel does not stand yet. Look whether this machine reaches the internet.', {
            code: 'tunnel-slow',
          }),
        )
      const timer = setTimeout(giveUp, longestStart).unref()
      signal.addEventListener('abort', giveUp)
      void run.ended.then(() => clearTimeout(timer))
    })
    return { ended: run.ended, address: Promise.race([run.address, limit]) }
  }

  /** A configuration of the user's may lead to another port. */
  async #checkArrival(address: string, port: number, signal: AbortSignal): Promise<void> {
    const arrival = await findArrival(address, signal)
    if (arrival === 'tunnel') return
    const finding = arrival === 'elsewhere' ? `${address} does not lead to the port for tunnels.` : `Nothing answers at ${address} yet.`
    throw new HttpFailure(
      409,
      `${finding} Enter http://127.0.0.1:${port} as the service in the tunnel's configuration, then start it again.`,
      { code: 'tunnel-elsewhere', address, service: `http://127.0.0.1:${port}` },
    )
  }

  async #end(): Promise<{ links: number; guests: number } | null> {
    const running = this.#running
    if (!running) return null
    this.#running = null
    const guests = this.options.access.signIns.guests().length
    await this.#forget()
    await running.end()
    return { links: (running.link.expiresAt ?? Infinity) > Date.now() ? 1 : 0, guests }
  }

  async #forget(): Promise<void> {
    await this.options.access.signIns.end(({ isGuest }) => isGuest)
    await this.file.change((value) => (value.running ? { ...value, running: null } : value))
  }

  #makeLink(): Running['link'] {
    const lifetime = this.setting('tunnelBootstrapTtlMs')
    return { token: makeSecret(), expiresAt: lifetime === null ? null : Date.now() + lifetime }
  }
}
