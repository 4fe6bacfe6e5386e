import type { ChildProcessWithoutNullStreams, SpawnOptionsWithoutStdio } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import manifest from '../package.json' with { type: 'json' }
import { decodeAddress } from '../src/lib/decode-address'
import { parseUrl } from '../src/lib/parse-url'
import { isOfThisMachine } from './access/network-addresses'
import { policyPath, readPolicy } from './policy'
import { StartFailure } from './start-failure'
import type { EnterprisePolicy } from '../src/contract/settings'

/** `spawn`, or what another program does in its place. */
export type StartProgram = (command: string, args: readonly string[], options: SpawnOptionsWithoutStdio) => ChildProcessWithoutNullStreams

export type Environment = {
  host: string
  /** Nobody has chosen the host, so the settings may let the network in. */
  isHostOpen?: boolean
  /** The settings let the network in, but the port could be had on this machine only. */
  hasMissedNetwork?: boolean
  port: number
  dataDirectory: string
  /** The folder of the built pages and assets; null while they come from the development server. */
  pagesDirectory: string | null
  /** The folder this server was started in: OpenCode's first working directory. */
  workingDirectory: string
  /** A running OpenCode without its credentials; null: this server starts its agent itself. */
  openCodeUrl: string | null
  openCodeCredentials: { user: string; password: string } | null
  /** The OpenCode that is started whatever the settings say, and who says so; null: the settings choose. */
  fixedProgram: { binary: string; source: 'policy' | 'environment' } | null
  /** What the administrator of this machine has laid down; null: nothing. */
  policy: EnterprisePolicy | null
  /** How the demonstration agent is started; it takes its port, data folder and secret from its environment. */
  agentCommand: { command: string; arguments: string[]; start?: StartProgram }
  /** What the containers of isolated spaces are made from. It needs Node.js, git and bash. */
  spaceImage: string
  /** How the engine for speech models is started. */
  speechCommand: { command: string; arguments: string[] }
  allowedOrigins: string[]
  /** A public registry of editor extensions in which people can look for themes; null: only the enclosed ones. */
  themeRegistryUrl: string | null
  /** A push service that may lie in the own network; null: only those on the internet. */
  pushServiceUrl: string | null
  /** Reaches the phones whose application is closed. */
  phonePushUrl: string | null
  /** What is asked in place of the providers whose limits people want to see; null: they themselves. */
  limitServiceUrl: string | null
  /** What is asked in place of GitHub, GitLab and Linear; null: they themselves. */
  hostServiceUrl: string | null
  /** What this program is registered as there, for signing in with a code. */
  githubClientId: string | null
  gitlabClientId: string | null
  /** The client id at Linear, for signing in on its page. */
  linearClientId: string | null
  /** Where the programs of tunnel providers lie that are on no path; null: nowhere else. */
  tunnelProgramsFolder: string | null
  /** Where nobody has chosen a program yet, one that is on this machine is used. */
  looksForOpenCode?: boolean
  /** This server takes the place of one that has restarted itself. */
  isRestart: boolean
  /** Where speech models come from. */
  modelHubUrl: string
  /** Where the newest release is described; null: nobody is asked. */
  updateFeedUrl: string | null
  /** The command line that installs it; null: people do that by hand. */
  updateCommand: string | null
  /** The password of the interface from the environment; null when none is set there. */
  uiPassword: string | null
  /** The service through which devices reach this server from everywhere; null: none, or this server's own. */
  relayUrl: string | null
  /** Whether this server is such a service, for itself and others. */
  isRelayService: boolean
  version: string
}

type Variables = Record<string, string | undefined>

/** Where the application's own pages come from when a shell of its own shows them. No other page may be able to have such an origin. */
const shellOrigins = ['morvalen-ui://app', 'capacitor://localhost']

/** Reads the settings of the environment. A value that makes no sense ends the start with a sentence that names it. */
export function readEnvironment(variables: Variables, programDirectory = dirname(fileURLToPath(import.meta.url))): Environment {
  const pathOfPolicy = policyPath(process.platform, variables)
  const policy = readPolicy(pathOfPolicy)
  const fixedProgram = readFixedProgram(policy?.opencodeBinary, variables.OPENCODE_BINARY)
  const openCode = fixedProgram?.source === 'policy' ? null : readOpenCodeAddress(variables.OPENCODE_URL)
  const isKeptToMachine = policy?.networkAccessBlocked ?? false
  return {
    host: readHost(variables.HOST, isKeptToMachine, policy?.unreadable ? pathOfPolicy : null),
    isHostOpen: !variables.HOST?.trim(),
    port: readPort(variables.PORT),
    dataDirectory: resolve(variables.MORVALEN_DATA_DIR || defaultDataDirectory(process.platform, variables)),
    workingDirectory: process.cwd(),
    openCodeUrl: openCode?.url ?? null,
    openCodeCredentials: openCode?.credentials ?? null,
    fixedProgram,
    policy,
    allowedOrigins: [...shellOrigins, ...readOrigins(variables.MORVALEN_ALLOWED_ORIGINS)],
    themeRegistryUrl: readWebAddress(variables, 'MORVALEN_THEME_REGISTRY'),
    pushServiceUrl: readWebAddress(variables, 'MORVALEN_PUSH_SERVICE'),
    phonePushUrl: readWebAddress(variables, 'MORVALEN_PHONE_PUSH_URL'),
    limitServiceUrl: readWebAddress(variables, 'MORVALEN_LIMIT_SERVICE'),
    hostServiceUrl: readWebAddress(variables, 'MORVALEN_HOST_SERVICE'),
    githubClientId: variables.MORVALEN_GITHUB_CLIENT_ID?.trim() || null,
    gitlabClientId: variables.MORVALEN_GITLAB_CLIENT_ID?.trim() || null,
    linearClientId: variables.MORVALEN_LINEAR_CLIENT_ID?.trim() || null,
    tunnelProgramsFolder: variables.MORVALEN_TUNNEL_PROGRAMS?.trim() || null,
    isRestart: variables.MORVALEN_RESTARTED === '1',
    modelHubUrl: readWebAddress(variables, 'MORVALEN_MODEL_HUB') ?? 'https://huggingface.co',
    updateFeedUrl: readWebAddress(variables, 'MORVALEN_UPDATE_FEED'),
    updateCommand: variables.MORVALEN_UPDATE_COMMAND?.trim() || null,
    spaceImage: variables.MORVALEN_SPACE_IMAGE?.trim() || 'node:22',
    uiPassword: variables.MORVALEN_UI_PASSWORD || null,
    relayUrl: isKeptToMachine ? null : readWebAddress(variables, 'MORVALEN_RELAY_URL', /^wss?:$/),
    isRelayService: !isKeptToMachine && variables.MORVALEN_RELAY_SERVICE?.trim() === 'on',
    version: manifest.version,
    ...findProgram(programDirectory),
  }
}

function readHost(text: string | undefined, isKeptToMachine: boolean, unreadablePolicy: string | null): string {
  const host = text?.trim() || '127.0.0.1'
  if (!isKeptToMachine || isOfThisMachine(host)) return host
  const reason = unreadablePolicy
    ? `${unreadablePolicy} has a mistake, and it may forbid that.`
    : 'The administrator of this machine forbids it.'
  throw new StartFailure(`HOST would let other machines in. ${reason} Unset HOST.`)
}

function readPort(text: string | undefined): number {
  if (!text?.trim()) return 4780
  const port = Number(text)
  if (Number.isInteger(port) && port >= 0 && port <= 65535) return port
  throw new StartFailure(`PORT must be a number from 0 to 65535, not "${text}".`)
}

function readFixedProgram(ofPolicy: string | null | undefined, ofUser: string | undefined): Environment['fixedProgram'] {
  if (ofPolicy) return { binary: ofPolicy, source: 'policy' }
  return ofUser?.trim() ? { binary: ofUser.trim(), source: 'environment' } : null
}

/** Takes user and password out of the address, so that no log and no answer can show them. */
function readOpenCodeAddress(text: string | undefined): { url: string; credentials: Environment['openCodeCredentials'] } | null {
  if (!text?.trim()) return null
  const url = parseUrl(text.trim())
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw new StartFailure('OPENCODE_URL must be an address such as http://localhost:4096.')
  }
  const credentials = url.username || url.password ? { user: decodeAddress(url.username), password: decodeAddress(url.password) } : null
  return { url: `${url.origin}${url.pathname.replace(/\/+$/, '')}`, credentials }
}

function readOrigins(text = ''): string[] {
  const parts = text.split(',').map((part) => part.trim())
  return parts
    .filter((part) => part !== '')
    .map((part) => {
      const url = parseUrl(part)
      if (url?.host) return `${url.protocol}//${url.host}`
      throw new StartFailure(`MORVALEN_ALLOWED_ORIGINS must hold addresses such as https://example.org, not "${part}".`)
    })
}

function readWebAddress(variables: Variables, name: string, protocols = /^https?:$/): string | null {
  const text = variables[name]
  if (!text?.trim()) return null
  const url = parseUrl(text.trim())
  if (url && protocols.test(url.protocol)) return url.href.replace(/\/+$/, '')
  throw new StartFailure(
    `${name} must be an address such as ${protocols.test('wss:') ? 'wss://relay.example.org/relay' : 'https://example.org'}.`,
  )
}

export function defaultDataDirectory(platform: NodeJS.Platform, variables: Variables): string {
  const home = homedir()
  if (platform === 'win32') return join(variables.LOCALAPPDATA || join(home, 'AppData', 'Local'), 'Morvalen')
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', 'Morvalen')
  const shared = variables.XDG_DATA_HOME
  return join(shared && isAbsolute(shared) ? shared : join(home, '.local', 'share'), 'morvalen')
}

/** The built program has the others beside it and its pages next door; in development all come from the sources. */
function findProgram(programDirectory: string): Pick<Environment, 'pagesDirectory' | 'agentCommand' | 'speechCommand'> {
  const command = process.execPath
  const builtAgent = join(programDirectory, 'agent.js')
  if (existsSync(builtAgent)) {
    return {
      pagesDirectory: join(programDirectory, '..', 'client'),
      agentCommand: { command, arguments: [builtAgent] },
      speechCommand: { command, arguments: [join(programDirectory, 'speech.js')] },
    }
  }
  const loader = createRequire(join(programDirectory, 'main.ts')).resolve('tsx')
  const runSource = (...path: string[]) => ({
    command,
    arguments: ['--import', pathToFileURL(loader).href, join(programDirectory, ...path)],
  })
  return {
    pagesDirectory: null,
    agentCommand: runSource('agent', 'main.ts'),
    speechCommand: runSource('voice', 'local', 'engine-process.ts'),
  }
}
