import { pause } from '../../lib/pause'
import type { DesktopBridge } from '../../runtime/desktop-bridge'
import { type RuntimeEndpoint, setRuntimeEndpoint } from '../../runtime/endpoint'
import { writeHostGlobal } from '../../runtime/host-globals'

// Stands in for the desktop shell: puts the shell's globals on the window and answers its commands as far as a
// browser can. What it remembers lies in local storage under `morvalen.host.`.

type Call = { name: string; args: unknown }
type CommandArguments = Record<string, unknown>

/** For tests: `window.__morvalenHost`. */
export type HostStandIn = {
  /** Everything the page asked of the shell, in order. */
  calls: Call[]
  /** The answer to the next call of that name; an error makes it fail. */
  answer(name: string, value: unknown): void
  /** An event as the shell sends it. */
  send(event: string, payload?: unknown): void
  /** Moves the window to another server, as choosing a saved host does. */
  switchServer(endpoint: RuntimeEndpoint): void
}

const calls: Call[] = []
const preparedAnswers = new Map<string, unknown[]>()
const listeners = new Map<string, Set<(event: { payload: unknown }) => void>>()

export function installHost(): void {
  writeHostGlobal('__MORVALEN_DESKTOP__', bridge)
  writeHostGlobal('__MORVALEN_DESKTOP_SHELL__', { arch: 'x64', appVersion: 'stand-in' })
  writeHostGlobal('__MORVALEN_PLATFORM__', 'linux')
  writeHostGlobal('__MORVALEN_API_BASE_URL__', location.origin)
  writeHostGlobal('__MORVALEN_LOCAL_ORIGIN__', location.origin)
  writeHostGlobal('__MORVALEN_DESKTOP_BOOT_OUTCOME__', bootOutcome(new URLSearchParams(location.search).get('boot')))
  Object.assign(window, { __morvalenHost: { calls, answer: prepareAnswer, send, switchServer: setRuntimeEndpoint } satisfies HostStandIn })
}

/** `?boot=remote-unreachable` starts the page as after that outcome, `?boot=later` before there is one. */
function bootOutcome(asked: string | null) {
  if (asked === 'later') return undefined
  const [, target = 'local', status = 'ok'] = /^(local|remote|null)-(.+)$/.exec(asked ?? '') ?? []
  if (target === 'null') return { target: null, status }
  return target === 'remote' ? { target, status, hostId: 'stand-in', url: location.origin } : { target, status }
}

// ---- the bridge

const bridge: DesktopBridge = {
  invoke: (command, args = {}) =>
    record(command, args, async () => {
      const run = commands[command]
      if (!run) throw new Error(`The stand-in for the desktop shell does not know ${command}`)
      return run(args)
    }),
  listen: (event, handler) =>
    record('listen', { event }, async () => {
      const handlers = listeners.get(event) ?? new Set()
      listeners.set(event, handlers.add(handler))
      return () => void handlers.delete(handler)
    }),
  openExternal: (url) =>
    record('openExternal', { url }, async () => {
      if (!/^(https?|mailto):/i.test(url)) throw new Error('This address can not be opened')
      window.open(url, '_blank', 'noopener')
    }),
  openDialog: (options) => record('openDialog', options, async () => window.prompt(options.title, options.defaultPath) || null),
  getPathForFile(file) {
    calls.push({ name: 'getPathForFile', args: { name: file.name } })
    return ''
  },
}

async function record<Result>(name: string, args: unknown, run: () => Promise<Result>): Promise<Result> {
  calls.push({ name, args })
  const prepared = preparedAnswers.get(name)
  if (!prepared?.length) return run()
  const answer = prepared.shift()
  if (answer instanceof Error) throw answer
  return answer as Result
}

function prepareAnswer(name: string, value: unknown): void {
  preparedAnswers.set(name, [...(preparedAnswers.get(name) ?? []), value])
}

function send(event: string, payload?: unknown): void {
  for (const handler of listeners.get(event) ?? []) handler({ payload })
  window.dispatchEvent(new CustomEvent(event, { detail: payload }))
}

// ---- its commands

const commands: Record<string, (args: CommandArguments) => unknown> = {
  // A browser has no menus to translate and no frame to colour.
  desktop_set_locale: () => null,
  desktop_set_theme: () => null,
  desktop_set_window_title: () => null,
  desktop_hosts_get: () => ({ hosts: readState('hosts') ?? [], defaultHostId: 'local', localOrigin: location.origin }),
  // There is one window, and nothing was asked for before it.
  desktop_take_open_requests: () => ({ requests: [] }),
  desktop_open_session_in_runtime: () => ({ opened: false }),
  desktop_restart_to_default_host() {
    location.assign('/?host=desktop')
    return { started: true }
  },
  desktop_notify({ payload }) {
    const { title = 'Morvalen', body, tag, ...target } = payload as { title?: string; body?: string; tag?: string }
    const notification = new Notification(title, { body, tag })
    notification.addEventListener('click', () => send('morvalen:open-session', target))
    return null
  },
  desktop_get_mini_chat_global_shortcut: () => miniChatShortcut(),
  desktop_set_mini_chat_global_shortcut({ combo }) {
    writeState('miniChatShortcut', typeof combo === 'string' ? combo : null)
    return miniChatShortcut()
  },
  desktop_get_installed_apps({ apps }) {
    const installed = installedApps.filter((name) => Array.isArray(apps) && apps.includes(name))
    setTimeout(() => {
      send('morvalen:installed-apps-updated', installed.map((name) => ({ name, iconDataUrl: iconFor(name) })))
    }, 1000)
    return { apps: installed.map((name) => ({ name })), hasCache: true, isCacheStale: true }
  },
  async desktop_download_and_install_update() {
    const total = 3_000_000
    sendProgress('Started', { contentLength: total })
    for (let downloaded = total / 10; downloaded <= total; downloaded += total / 10) {
      await pause(300)
      sendProgress('Progress', { downloaded, total })
    }
    sendProgress('Finished')
    return null
  },
  desktop_restart_to_update() {
    location.reload()
    return null
  },
}

function sendProgress(event: string, data?: Record<string, number>): void {
  send('morvalen:update-progress', { event, data })
}

const installedApps = ['Finder', 'Terminal', 'Visual Studio Code', 'Zed']

function iconFor(name: string): string {
  const hue = (name.length * 47) % 360
  const square = `<rect width="32" height="32" rx="7" fill="hsl(${hue} 40% 50%)"/>`
  const icon = `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32">${square}</svg>`
  return `data:image/svg+xml,${encodeURIComponent(icon)}`
}

function miniChatShortcut() {
  const combo = readState<string>('miniChatShortcut')
  return { supported: true, combo, active: combo !== null }
}

function readState<Value>(name: string): Value | null {
  return JSON.parse(localStorage.getItem(`morvalen.host.${name}`) ?? 'null') as Value | null
}

function writeState(name: string, value: unknown): void {
  localStorage.setItem(`morvalen.host.${name}`, JSON.stringify(value))
}
