/*
 * Turns loosely typed records about SSH machines, their port forwards and their connection states
 * into strict types, and brings an instance into shape before it is saved. Each parser wraps its
 * input in `reader`, which finds a field under either spelling and drops values of the wrong type,
 * and then fills in defaults. Reading is lenient with numbers, while ranges are enforced by
 * `normalizeSshInstanceForSave`. The remaining functions choose a display name and map an error
 * text to a known kind. Nothing here keeps state or calls the shell.
 */
import { definedOnly } from '../../lib/defined-only'
import { isRecord } from '../../lib/is-record'

// Machines on which the desktop shell runs or finds a server over SSH, as it keeps them.

export type SshPasswordSetting = {
  /**
   * Read as false unless the record holds a real boolean, unlike the `enabled` of a port forward,
   * which is true by default.
   */
  enabled: boolean
  value?: string
  /** "settings": in plain text with the instance. "never": it is asked for. Others are stores of the shell's own. */
  store: string
}

/**
 * The type below is derived from this list and the parser checks against it, so a new kind of
 * forward is added here once.
 */
export const forwardTypes = ['local', 'remote', 'dynamic'] as const
export type SshForwardType = (typeof forwardTypes)[number]

export type SshPortForward = {
  id: string
  enabled: boolean
  type: SshForwardType
  localHost?: string
  /**
   * May be 0 or out of range after reading. Saving rounds it and brings it into 1 to 65535.
   */
  localPort?: number
  remoteHost?: string
  remotePort?: number
}

export type SshRemoteInstance = {
  id: string
  nickname?: string
  sshCommand: string
  /** The shell's reading of the command. */
  sshParsed?: { destination: string; args: string[] }
  /**
   * Seconds. A missing value is read as 60, and saving keeps it between 5 and 240.
   */
  connectionTimeoutSec: number
  remoteMorvalen: {
    /** "external": a server runs there already, at `preferredPort`. */
    mode: 'managed' | 'external'
    keepRunning: boolean
    bindHost: '127.0.0.1' | '0.0.0.0'
    preferredPort?: number
    installMethod: 'auto' | 'npm' | 'bun'
    uploadBundleOverSsh: boolean
  }
  localForward: { preferredLocalPort?: number; bindHost: '127.0.0.1' | 'localhost' | '0.0.0.0' }
  auth: { sshPassword?: SshPasswordSetting; morvalenPassword?: SshPasswordSetting }
  portForwards: SshPortForward[]
}

/** Any phase but "idle", "ready" and "error" is a step on the way. */
export type SshConnectionStatus = {
  id: string
  phase: string
  detail?: string
  localUrl?: string
  localPort?: number
  remotePort?: number
  startedByUs: boolean
  retryAttempt: number
  requiresUserAction: boolean
  updatedAtMs: number
}

// ---- reading what the shell says, whose versions write names differently

function reader(value: unknown) {
  // Anything that is not a record is read as an empty one, so a missing nested part such as `auth`
  // yields defaults and does not throw.
  const record = isRecord(value) ? value : {}
  // The camel case name wins, and the snake case one is tried if the first is null or undefined:
  // `sshCommand` falls back to `ssh_command`. A value of 0, false or an empty string under the
  // first name is kept and stops the search.
  const find = (name: string) => record[name] ?? record[name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)]
  // These functions close over `record` and do not use `this`, which is why callers may take them
  // apart by destructuring.
  return {
    find,
    // An empty string counts as absent, so the `??` defaults of the callers apply to it, too.
    // Blanks are not trimmed here.
    text: (name: string) => (typeof find(name) === 'string' && find(name) !== '' ? (find(name) as string) : undefined),
    // Digits in a string are not converted: '22' is read as undefined. A 0 passes, and callers
    // that take it for "none" add `|| undefined`.
    number: (name: string) => (typeof find(name) === 'number' ? (find(name) as number) : undefined),
    flag: (name: string, otherwise: boolean) => (typeof find(name) === 'boolean' ? (find(name) as boolean) : otherwise),
  }
}

const oneOf = <Value extends string>(text: string | undefined, values: readonly Value[], otherwise: Value): Value =>
  values.find((value) => value === text) ?? otherwise

export function parseSshRemoteInstance(value: unknown): SshRemoteInstance | null {
  const { find, text, number } = reader(value)
  const [id, sshCommand] = [text('id'), text('sshCommand')]
  // The id and the command are the only fields without a default. Callers have to handle null for
  // a record that lacks either.
  if (!id || !sshCommand) return null
  const remote = reader(find('remoteMorvalen'))
  const forward = reader(find('localForward'))
  const auth = reader(find('auth'))
  const parsed = reader(find('sshParsed'))
  // Decides over the whole `sshParsed`: without a destination the arguments are dropped as well.
  // With one, arguments that are not a list become an empty list.
  const destination = parsed.text('destination')
  const args = parsed.find('args')
  // If this is not a list, the instance gets no forwards. Entries that cannot be parsed become
  // `[]`, which `flatMap` removes, so one bad entry does not cost the others.
  const forwards = find('portForwards')
  return definedOnly({
    id,
    nickname: text('nickname'),
    sshCommand,
    sshParsed: destination ? { destination, args: Array.isArray(args) ? args.map(String) : [] } : undefined,
    connectionTimeoutSec: number('connectionTimeoutSec') ?? 60,
    remoteMorvalen: definedOnly({
      mode: remote.text('mode')?.toLowerCase() === 'external' ? ('external' as const) : ('managed' as const),
      keepRunning: remote.flag('keepRunning', true),
      bindHost: oneOf(remote.text('bindHost'), ['127.0.0.1', '0.0.0.0'], '127.0.0.1'),
      preferredPort: remote.number('preferredPort') || undefined,
      installMethod: oneOf(remote.text('installMethod'), ['auto', 'npm', 'bun'], 'auto'),
      uploadBundleOverSsh: remote.flag('uploadBundleOverSsh', false),
    }),
    localForward: definedOnly({
      preferredLocalPort: forward.number('preferredLocalPort') || undefined,
      bindHost: oneOf(forward.text('bindHost'), ['127.0.0.1', 'localhost', '0.0.0.0'], '127.0.0.1'),
    }),
    auth: definedOnly({
      sshPassword: parsePassword(auth.find('sshPassword')),
      morvalenPassword: parsePassword(auth.find('morvalenPassword')),
    }),
    portForwards: Array.isArray(forwards) ? forwards.flatMap((entry) => parseSshPortForward(entry) ?? []) : [],
  })
}

/**
 * Undefined means that no setting was recorded, which differs from a setting that is recorded and
 * not enabled.
 */
function parsePassword(value: unknown): SshPasswordSetting | undefined {
  if (!isRecord(value)) return undefined
  const { text, flag } = reader(value)
  // Without a known store the setting falls back to 'never', so the password is asked for.
  return definedOnly({ enabled: flag('enabled', false), value: text('value'), store: text('store') ?? 'never' })
}

/**
 * Needs nothing but an id. Ports are taken over unchecked, and an unknown type becomes 'local'.
 */
export function parseSshPortForward(value: unknown): SshPortForward | null {
  const { text, number, flag } = reader(value)
  const id = text('id')
  return id
    ? definedOnly({
        id,
        enabled: flag('enabled', true),
        type: oneOf(text('type'), forwardTypes, 'local'),
        localHost: text('localHost'),
        localPort: number('localPort'),
        remoteHost: text('remoteHost'),
        remotePort: number('remotePort'),
      })
    : null
}

/**
 * Null without an id, as the state could not be matched to an instance. A state without a phase
 * counts as 'idle', and one without a time is stamped with the moment of reading.
 */
export function parseSshConnectionStatus(value: unknown): SshConnectionStatus | null {
  const { text, number, flag } = reader(value)
  const id = text('id')
  return id
    ? definedOnly({
        id,
        phase: text('phase') ?? 'idle',
        detail: text('detail'),
        localUrl: text('localUrl'),
        localPort: number('localPort'),
        remotePort: number('remotePort'),
        startedByUs: flag('startedByUs', false),
        retryAttempt: number('retryAttempt') ?? 0,
        requiresUserAction: flag('requiresUserAction', false),
        updatedAtMs: number('updatedAtMs') ?? Date.now(),
      })
    : null
}

// ---- saving

const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, Math.round(value)))
/**
 * Undefined and NaN stay "no port". Other numbers are rounded and then limited, so 0 becomes 1 and
 * 70000 becomes 65535.
 */
const asPort = (port: number | undefined) => (typeof port === 'number' && !Number.isNaN(port) ? within(port, 1, 65_535) : undefined)

/**
 * Builds a new instance and leaves the given one unchanged. Fields not named below, such as `auth`
 * and `sshParsed`, are carried over by the spread. The `|| 60` comes before the limits, so 0 and
 * NaN give 60, whereas 1 gives 5 and 600 gives 240. Names and hosts are trimmed, and a forward
 * without a local host gets 127.0.0.1.
 */
export function normalizeSshInstanceForSave(instance: SshRemoteInstance): SshRemoteInstance {
  const { remoteMorvalen, localForward } = instance
  return definedOnly({
    ...instance,
    sshCommand: instance.sshCommand.trim(),
    nickname: instance.nickname?.trim() || undefined,
    connectionTimeoutSec: within(instance.connectionTimeoutSec || 60, 5, 240),
    remoteMorvalen: definedOnly({ ...remoteMorvalen, preferredPort: asPort(remoteMorvalen.preferredPort) }),
    localForward: definedOnly({
      bindHost: oneOf(localForward.bindHost, ['127.0.0.1', 'localhost', '0.0.0.0'], '127.0.0.1'),
      preferredLocalPort: asPort(localForward.preferredLocalPort),
    }),
    portForwards: instance.portForwards.map((forward) =>
      definedOnly({
        ...forward,
        localHost: forward.localHost?.trim() || '127.0.0.1',
        remoteHost: forward.remoteHost?.trim(),
        localPort: asPort(forward.localPort),
        remotePort: asPort(forward.remotePort),
      }),
    ),
  })
}

/**
 * Blank nicknames are passed over, so an instance that has not been normalized still gets a
 * readable name. The id comes last and is there for each parsed instance.
 */
export function nameOfSshInstance({ nickname, sshParsed, id }: SshRemoteInstance): string {
  return nickname?.trim() || sshParsed?.destination || id
}

// ---- what went wrong

const errorKinds = [
  ['uiPassword', /ui (authentication|password)/],
  ['localPort', /already in use|eaddrinuse/],
  ['noRuntime', /neither bun nor npm/],
  ['noOpencode', /opencode cli is not installed/],
  ['externalPort', /preferred remote morvalen port/],
] as const

/**
 * Follows from the first column of the table, so a new row extends the type by itself.
 */
export type SshErrorKind = (typeof errorKinds)[number][0]

export function classifySshError(text: string | undefined): SshErrorKind | null {
  return errorKinds.find(([, pattern]) => pattern.test(text?.toLowerCase() ?? ''))?.[0] ?? null
}
