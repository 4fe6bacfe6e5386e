import type { DesktopBridge } from '../../runtime/desktop-bridge'
import { type RuntimeEndpoint, setRuntimeEndpoint } from '../../runtime/endpoint'
import { writeHostGlobal } from '../../runtime/host-globals'
import { applicationCommands } from './desktop/application-commands'
import { endClientModeAtHome, isClientMode } from './desktop/client-mode'
import type { Commands } from './desktop/command'
import { hostCommands } from './desktop/host-commands'
import { pageCommands } from './desktop/page-commands'
import { installPageViews } from './desktop/page-view'
import { probeServer } from './desktop/probe'
import { addressOfHost, readHostConfig } from './desktop/saved-hosts'
import { settingsCommands } from './desktop/settings-commands'
import { sshCommands } from './desktop/ssh-commands'
import { windowCommands } from './desktop/window-commands'
import { injectEndpoint, takeOverWindow } from './desktop/windows'
import { answerHostCall, type HostControls, hostControls, noteHostCall, onHostEvent } from './test-controls'

// Stands in for the desktop shell: puts the shell's globals on the window and answers its commands as far as a
// browser can. What it remembers lies in local storage under `morvalen.host.`.

/** For tests: `window.__morvalenHost`. */
export type DesktopControls = HostControls & {
  /** Moves the window to another server, as choosing a saved host does. */
  switchServer(endpoint: RuntimeEndpoint): void
}

export async function installHost(): Promise<void> {
  writeHostGlobal('__MORVALEN_DESKTOP__', bridge)
  writeHostGlobal('__MORVALEN_DESKTOP_SHELL__', { arch: 'x64', appVersion: 'stand-in' })
  writeHostGlobal('__MORVALEN_PLATFORM__', 'linux')
  // The default server may have been removed meanwhile.
  await endClientModeAtHome()
  if (!isClientMode()) writeHostGlobal('__MORVALEN_LOCAL_ORIGIN__', location.origin)
  Object.assign(window, { __morvalenHost: { ...hostControls, switchServer: setRuntimeEndpoint } satisfies DesktopControls })
  installPageViews()
  if (takeOverWindow()) return
  injectEndpoint({ apiBaseUrl: location.origin })
  const asked = new URLSearchParams(location.search).get('boot')
  writeHostGlobal('__MORVALEN_DESKTOP_BOOT_OUTCOME__', asked === null ? await startOnDefaultHost() : bootOutcome(asked))
}

/** `?boot=remote-unreachable` starts the page as after that outcome, `?boot=later` before there is one. */
function bootOutcome(asked: string) {
  if (asked === 'later') return undefined
  const [, target = 'local', status = 'ok'] = /^(local|remote|null)-(.+)$/.exec(asked) ?? []
  if (target === 'null') return { target: null, status }
  const { hosts, defaultHostId } = readHostConfig()
  const host = hosts.find(({ id }) => id === defaultHostId) ?? hosts[0]
  return target === 'remote' ? { target, status, hostId: host?.id ?? 'stand-in', url: host?.url ?? location.origin } : { target, status }
}

/** The main window begins on the saved default server, if that answers. */
async function startOnDefaultHost() {
  const { hosts, defaultHostId } = readHostConfig()
  if (!defaultHostId || defaultHostId === 'local') return { target: 'local', status: 'ok' }
  const host = hosts.find(({ id }) => id === defaultHostId)
  if (!host) return { target: 'remote', status: 'missing', hostId: defaultHostId }
  const { clientToken, requestHeaders, relay, serverId } = host
  const place = { target: 'remote', hostId: host.id, url: host.url }
  // The way through the relay is the page's to find.
  if (relay) {
    injectEndpoint({ apiBaseUrl: location.origin, clientToken, relayHostId: host.id })
    return { ...place, status: 'ok' }
  }
  const { status } = await probeServer({ url: addressOfHost(host), clientToken, requestHeaders, expectedServerId: serverId })
  if (status === 'unreachable' || status === 'incompatible' || status === 'wrong-service') return { ...place, status }
  injectEndpoint({ apiBaseUrl: addressOfHost(host), clientToken, requestHeaders })
  return { ...place, status: 'ok' }
}

const commands: Commands = {
  ...hostCommands,
  ...sshCommands,
  ...windowCommands,
  ...applicationCommands,
  ...settingsCommands,
  ...pageCommands,
}

const bridge: DesktopBridge = {
  invoke: (name, args = {}) =>
    answerHostCall(name, args, () => {
      const run = (commands as Record<string, Commands[keyof Commands] | undefined>)[name]
      if (!run) throw new Error(`The desktop shell does not know ${name}`)
      return run(args)
    }),
  listen: (event, handler) => answerHostCall('listen', { event }, () => onHostEvent(event, (payload) => handler({ payload }))),
  openExternal: (url) =>
    answerHostCall('openExternal', { url }, () => {
      // The page has asked the person already before it opens another application.
      if (/^(javascript|data|blob|file):/i.test(url) || !URL.canParse(url)) throw new Error('This address can not be opened')
      window.open(url, '_blank', 'noopener')
    }),
  openDialog: (options) => answerHostCall('openDialog', options, () => window.prompt(options.title, options.defaultPath) || null),
  getPathForFile(file) {
    noteHostCall('getPathForFile', { name: file.name })
    return ''
  },
}
