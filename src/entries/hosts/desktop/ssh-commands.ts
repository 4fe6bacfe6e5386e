/*
 * Keeps a list of SSH instances and plays the course of connecting to them. `connect` walks
 * through the phases on a timer, then ends in a failure or lets `openForward` find the port.
 * Callers follow this by asking for the status, which is held in `statuses`, while `timers` holds
 * the next step of each connection. Saving or removing an instance changes the saved servers as
 * well, under the same id.
 */
import { z } from 'zod'
import { readHostState, writeHostState } from '../test-controls'
import { command, type Commands } from './command'
import { readHostConfig, writeHostConfig } from './saved-hosts'
import { openHostWindow } from './windows'

// Machines that are reached over SSH. Here they are all this one: a server that is said to run there already is looked for on its port.
// A test may lend the page a real SSH client, which then leads there.

export type SshClient = {
  /** Answers the port of this machine that leads to the one over there. */
  __morvalenOpenSsh(command: string, port: number): Promise<number>
  __morvalenCloseSsh(localPort: number): Promise<void>
}

/**
 * Looked up at each use, so a client may be lent after this module has loaded.
 */
const lentClient = () => ('__morvalenOpenSsh' in window ? (window as unknown as SshClient) : null)

/**
 * Loose objects keep fields that are not named here; saving writes the whole instance back, so
 * strict ones would refuse them.
 */
const instanceSchema = z.looseObject({
  id: z.string().min(1),
  nickname: z.string().optional(),
  sshCommand: z.string().min(1),
  remoteMorvalen: z.looseObject({ mode: z.enum(['managed', 'external']), preferredPort: z.int().positive().optional() }),
  portForwards: z.array(z.looseObject({ id: z.string(), type: z.enum(['local', 'remote', 'dynamic']) })),
})

type Instance = z.output<typeof instanceSchema>
/**
 * `detail` comes with the phase `error`, `localUrl` and `localPort` with `ready`.
 */
type Status = { id: string; phase: string; detail?: string; localUrl?: string; localPort?: number; updatedAtMs: number }

const steps = ['master_connecting', 'checking_remote', 'installing', 'starting_server', 'forwarding']
/**
 * Milliseconds for each phase: five phases take 3000 before a connection is ready or fails.
 */
const stepTime = 600

/** An SSH command with one of these texts in it fails with it, such as `ssh home "address already in use"`. */
const failures = [
  'requires a ui password',
  'address already in use',
  'neither bun nor npm',
  'opencode cli is not installed',
  'preferred remote morvalen port',
]

const statuses = new Map<string, Status>()
const timers = new Map<string, ReturnType<typeof setTimeout>>()

const readInstances = () => readHostState<Instance[]>('ssh') ?? []

function findInstance(id: string): Instance {
  const instance = readInstances().find((known) => known.id === id)
  if (!instance) throw new Error('There is no such SSH instance')
  return instance
}

const byId = { id: z.string() }

export const sshCommands: Commands = {
  desktop_ssh_list: command({}, () => ({ instances: readInstances() })),
  desktop_ssh_status: command({ id: z.string().optional() }, ({ id }) => ({
    statuses: readInstances()
      .filter((instance) => !id || instance.id === id)
      .map((instance) => statuses.get(instance.id) ?? resting(instance.id)),
  })),
  desktop_ssh_connect: command(byId, ({ id }) => {
    // Returns with the first phase reported and does not wait for the end. An unknown id throws
    // here, before anything starts.
    connect(findInstance(id))
    return null
  }),
  desktop_ssh_disconnect: command(byId, ({ id }) => {
    disconnect(id)
    return null
  }),
  desktop_ssh_save: command({ instance: instanceSchema }, ({ instance }) => {
    const instances = readInstances()
    const isKnown = instances.some(({ id }) => id === instance.id)
    // A known instance is replaced in its place, so the order of the list stays; a new one goes to
    // the end.
    writeHostState('ssh', isKnown ? instances.map((known) => (known.id === instance.id ? instance : known)) : [...instances, instance])
    saveHostOf(instance)
    return null
  }),
  desktop_ssh_remove: command(byId, ({ id }) => {
    // Comes first, so that no timer goes on reporting for an instance that is gone.
    disconnect(id)
    writeHostState(
      'ssh',
      readInstances().filter((instance) => instance.id !== id),
    )
    // The saved server that `saveHostOf` made goes along with its instance.
    const config = readHostConfig()
    writeHostConfig({ ...config, hosts: config.hosts.filter((host) => host.id !== id) })
    return null
  }),
  desktop_ssh_open: command(byId, ({ id }) => {
    // Only a `ready` status has an address, so this throws while the phases are still running.
    const address = statuses.get(id)?.localUrl
    if (!address) throw new Error('This SSH instance is not connected')
    openHostWindow('/', { apiBaseUrl: address, relayHostId: id })
    return null
  }),
}

/**
 * Made for the answer and not stored, so its time is that of the question.
 */
const resting = (id: string): Status => ({ id, phase: 'idle', updatedAtMs: Date.now() })

function localAddress({ remoteMorvalen }: Instance): string {
  return `http://localhost:${remoteMorvalen.preferredPort ?? location.port}`
}

/** Every SSH instance stands among the saved servers, too. */
function saveHostOf(instance: Instance): void {
  const config = readHostConfig()
  const host = {
    id: instance.id,
    label: instance.nickname ?? instance.sshCommand,
    url: localAddress(instance),
    sshForwarded: true as const,
  }
  const isKnown = config.hosts.some(({ id }) => id === host.id)
  writeHostConfig({
    ...config,
    hosts: isKnown ? config.hosts.map((known) => (known.id === host.id ? host : known)) : [...config.hosts, host],
  })
}

function connect(instance: Instance): void {
  const { id, sshCommand } = instance
  // A connection that is being made already is joined.
  if (timers.has(id) || statuses.get(id)?.phase === 'ready') return
  // The texts are in lower case, so the command is lowered to match them in any spelling.
  const failure = failures.find((text) => sshCommand.toLowerCase().includes(text))
  // Each report puts a new object into the map. `openForward` relies on that to see whether its
  // connection is still the current one.
  const report = (change: Omit<Status, 'id' | 'updatedAtMs'>) => statuses.set(id, { id, updatedAtMs: Date.now(), ...change })
  // `take(0)` reports `master_connecting` at once, and each call plans the next. `take(5)` finds
  // no phase left, which ends the walk.
  const take = (step: number) => {
    const phase = steps[step]
    if (phase) {
      report({ phase })
      timers.set(
        id,
        setTimeout(() => take(step + 1), stepTime),
      )
      return
    }
    // Must go before the end is reported, or `connect` would take a failed connection for one
    // still being made and refuse to try again.
    timers.delete(id)
    if (failure) report({ phase: 'error', detail: failure })
    else void openForward(instance, report)
  }
  take(0)
}

async function openForward({ id, ...instance }: Instance, report: (change: Omit<Status, 'id' | 'updatedAtMs'>) => void): Promise<void> {
  const address = new URL(localAddress({ id, ...instance }))
  const client = lentClient()
  // Remembers the very object of the last report. If a disconnect or a new attempt comes during
  // the wait below, the map holds another object or none.
  const connecting = statuses.get(id)
  try {
    // Without a lent client there is no tunnel, and the port of the address itself is used.
    const localPort = client ? await client.__morvalenOpenSsh(instance.sshCommand, Number(address.port)) : Number(address.port)
    // A forward that opens too late is closed again, since `disconnect` could not yet know its
    // port.
    if (statuses.get(id) === connecting) report({ phase: 'ready', localUrl: `http://localhost:${localPort}`, localPort })
    else void client?.__morvalenCloseSsh(localPort)
  } catch (error) {
    // A failure of a connection that was given up is dropped, so it cannot write over a newer
    // status.
    if (statuses.get(id) === connecting) report({ phase: 'error', detail: error instanceof Error ? error.message : String(error) })
  }
}

function disconnect(id: string): void {
  // Read before the status is deleted, since the port to close stands nowhere else.
  const { localPort } = statuses.get(id) ?? {}
  if (localPort) void lentClient()?.__morvalenCloseSsh(localPort)
  // Without this the next phase would still come and put the status back.
  clearTimeout(timers.get(id))
  timers.delete(id)
  statuses.delete(id)
}
