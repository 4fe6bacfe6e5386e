import { readFile } from 'node:fs/promises'
import { devNull } from 'node:os'
import { parse } from 'yaml'
import type { TunnelMode } from '../../src/contract/tunnel'
import { isRecord } from '../../src/lib/is-record'
import { parseUrl } from '../../src/lib/parse-url'
import { HttpFailure } from '../http/failure'

/** What a provider's program needs to know for one tunnel. */
export type TunnelPlan = { mode: TunnelMode; localPort: number; hostname: string; token: string; configPath: string }

type Provider = {
  /** The program it needs. */
  program: string
  installCommands: Record<'win32' | 'darwin' | 'linux', string>
  /** Secrets go in the variables: everybody on the machine can read a command line. */
  command(plan: TunnelPlan): { args: string[]; variables?: Record<string, string> }
  /** The public address, as soon as the program says that the tunnel stands. */
  findAddress(said: string, plan: TunnelPlan): string | null | Promise<string | null>
}

const isStanding = /Registered tunnel connection/

/** For Linux there is only the program itself: few distributions have a package. */
const linuxProgram = `cloudflared-linux-${process.arch === 'x64' ? 'amd64' : process.arch}`

const cloudflare: Provider = {
  program: 'cloudflared',
  installCommands: {
    win32: 'winget install --id Cloudflare.cloudflared',
    darwin: 'brew install cloudflared',
    linux: `sudo curl -fLo /usr/local/bin/cloudflared https://github.com/cloudflare/cloudflared/releases/latest/download/${linuxProgram} && sudo chmod +x /usr/local/bin/cloudflared`,
  },
  command({ mode, localPort, token, configPath }) {
    // What stands in a configuration of the user's own would take the requests elsewhere.
    if (mode === 'quick') return { args: ['tunnel', '--config', devNull, '--no-autoupdate', '--url', `http://127.0.0.1:${localPort}`] }
    if (mode === 'managed-local') return { args: ['tunnel', '--config', configPath, '--no-autoupdate', 'run'] }
    return { args: ['tunnel', '--no-autoupdate', 'run'], variables: { TUNNEL_TOKEN: token } }
  },
  findAddress(said, { mode, hostname, configPath }) {
    if (mode === 'quick') return /https:\/\/(?!api\.)[\w-]+\.trycloudflare\.com/.exec(said)?.[0] ?? null
    if (!isStanding.test(said)) return null
    return mode === 'managed-local' ? readIngressAddress(configPath) : `https://${hostname}`
  },
}

const ngrok: Provider = {
  program: 'ngrok',
  installCommands: { win32: 'winget install --id Ngrok.Ngrok', darwin: 'brew install ngrok', linux: 'snap install ngrok' },
  command({ mode, localPort, hostname, token, configPath }) {
    const logging = ['--log', 'stdout', '--log-format', 'json']
    if (mode === 'quick') return { args: ['http', `127.0.0.1:${localPort}`, ...logging] }
    if (mode === 'managed-local') return { args: ['start', '--all', '--config', configPath, ...logging] }
    return { args: ['http', `127.0.0.1:${localPort}`, '--url', `https://${hostname}`, ...logging], variables: { NGROK_AUTHTOKEN: token } }
  },
  findAddress: (said) => /"msg":"started tunnel".*?"url":"(https:[^"]+)"/.exec(said)?.[1] ?? null,
}

export const providers: ReadonlyMap<string, Provider> = new Map([
  ['cloudflare', cloudflare],
  ['ngrok', ngrok],
])

/** The first name that the provider's own configuration publishes. */
async function readIngressAddress(configPath: string): Promise<string> {
  const config: unknown = parse(await readFile(configPath, 'utf8'))
  const rules = isRecord(config) && Array.isArray(config.ingress) ? config.ingress : []
  const hostname = rules.map((rule: unknown) => (isRecord(rule) ? rule.hostname : null)).find((name) => typeof name === 'string')
  if (!hostname) throw new HttpFailure(400, 'The configuration file names no hostname below "ingress".')
  return `https://${hostname}`
}

/** "https://Desk.example/" and "desk.example" are the same. Empty: that is no name. */
export function normalizeHostname(text: string): string {
  const name = text.trim()
  const url = parseUrl(/^https?:\/\//i.test(name) ? name : `https://${name}`)
  return url?.hostname.includes('.') ? url.hostname : ''
}
