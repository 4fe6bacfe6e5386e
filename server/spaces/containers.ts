import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { spaceDirectory } from '../../src/contract/space-folders'
import type { ForgottenSpace } from '../../src/contract/spaces'
import type { Services } from '../services'
import { makeTemporaryFolder, removeTemporaryFolder } from '../storage/temporary-folder'
import { copySubmodules, type ProjectCopy } from './changes/copy-submodules'
import { startRef } from './changes/space-repository'
import type { Engine } from './engine/engine'
import type { AgentOrder } from './inside/pipes'
import { programFolder, writePrograms } from './inside/space-program'
import { gatePort } from './running-space'

// The containers of spaces. Each one has no network, sees no folder of this machine, and does nothing by itself.

const serverLabel = 'org.morvalen.server'
/** By which the user knows the space when this server has forgotten it. */
const nameLabel = 'org.morvalen.name'

/** What installing programs takes, and nothing that reaches beyond the container. */
const capabilities = ['CHOWN', 'DAC_OVERRIDE', 'FOWNER', 'FSETID', 'KILL', 'SETGID', 'SETUID', 'NET_BIND_SERVICE']

/** The first process of a container takes in what others leave behind, and ends as soon as it is asked to. */
const waitForever = 'trap "exit 0" TERM INT; while :; do sleep 86400 & wait $!; done'

const gate = `http://127.0.0.1:${gatePort}`
const variables = {
  // An engine hands on the user's own for those that are not named here, with their passwords.
  ...Object.fromEntries(
    ['HTTP', 'HTTPS', 'FTP', 'ALL'].flatMap((kind) => [`${kind}_PROXY`, `${kind.toLowerCase()}_proxy`]).map((name) => [name, gate]),
  ),
  ...Object.fromEntries(['NO_PROXY', 'no_proxy'].map((name) => [name, 'localhost,127.0.0.1'])),
  NODE_USE_ENV_PROXY: '1',
  // Without a language, which most images lack, bash drops what is typed beyond ASCII.
  LC_CTYPE: 'C.UTF-8',
  // The files of a space came from outside, where they belong to somebody else.
  GIT_CONFIG_COUNT: '1',
  GIT_CONFIG_KEY_0: 'safe.directory',
  GIT_CONFIG_VALUE_0: '*',
}

export const containerOf = (spaceId: string) => `morvalen-${spaceId}`

export async function createContainer(
  engine: Engine,
  id: string,
  { image, serverId, name }: { image: string; serverId: string; name: string },
): Promise<void> {
  await engine.run([
    'create',
    '--name',
    containerOf(id),
    '--hostname',
    'space',
    '--label',
    `${serverLabel}=${serverId}`,
    '--label',
    `${nameLabel}=${name}`,
    '--network',
    'none',
    '--security-opt',
    'no-new-privileges',
    '--pids-limit',
    '4096',
    '--cap-drop',
    'ALL',
    // When the machine runs out of memory, what runs here ends before the user's own programs.
    '--oom-score-adj',
    '500',
    ...capabilities.flatMap((name) => ['--cap-add', name]),
    ...Object.entries(variables).flatMap(([name, value]) => ['--env', `${name}=${value}`]),
    '--entrypoint',
    'sh',
    image,
    '-c',
    waitForever,
  ])
}

/** Brings the project's files into a container that has not been started yet. Answers the places of its submodules. */
export async function copyProject(engine: Engine, id: string, source: ProjectCopy): Promise<string[]> {
  return withFolder(async (folder) => {
    const copy = join(folder, spaceDirectory(id))
    await source.repository.writeCopy(join(copy, '.git'), source.project, source.signal)
    const submodules = await copySubmodules(source, copy)
    await engine.copyInto(containerOf(id), folder, '/', source.signal)
    return submodules
  })
}

/** Lays out the files as they were outside: what was not committed there is not committed here either. */
export async function layOutFiles(engine: Engine, id: string, submodules: readonly string[], signal: AbortSignal): Promise<void> {
  for (const place of ['.', ...submodules]) {
    const git = ['exec', containerOf(id), 'git', '-C', `${spaceDirectory(id)}/${place}`]
    await engine.run([...git, 'read-tree', '--reset', '-u', startRef], { longest: 10 * 60_000, signal })
    await engine.run([...git, 'reset', '--quiet'], { longest: 10 * 60_000, signal })
  }
}

/** At every start: this server may be newer than the space. */
export async function copyPrograms(
  engine: Engine,
  id: string,
  services: Pick<Services, 'environment' | 'settings'>,
): Promise<Pick<AgentOrder, 'command' | 'arguments'>> {
  return withFolder(async (folder) => {
    const program = await writePrograms(services, join(folder, programFolder))
    await engine.copyInto(containerOf(id), folder, '/')
    return program
  })
}

/** What is no folder can be nobody's place of work: the commit that the space began with may lack it, or the branch that is laid out by now. */
export async function makeWorkFolder(engine: Engine, id: string, folder: string): Promise<void> {
  await engine.run(['exec', containerOf(id), 'mkdir', '-p', folder])
}

/** For the agent, which reads it as it starts. Null: it has none from here. Answers the folder in which it lies. */
export async function copyConfiguration(engine: Engine, id: string, configuration: string | null): Promise<string | null> {
  if (configuration === null) return null
  const place = `${programFolder}/configuration`
  await withFolder(async (folder) => {
    await mkdir(join(folder, place), { recursive: true })
    await writeFile(join(folder, place, 'opencode.json'), configuration)
    await engine.copyInto(containerOf(id), folder, '/')
  })
  return place
}

async function withFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = await makeTemporaryFolder()
  // This folder becomes the container's own top folder, which everybody there may enter.
  const files = join(folder, 'files')
  await mkdir(files, { mode: 0o755 })
  try {
    return await work(files)
  } finally {
    await removeTemporaryFolder(folder)
  }
}

/** Null: there is no such container any more. Rejects when the engine can't tell. */
export async function readContainerState(engine: Engine, id: string): Promise<'running' | 'exited' | null> {
  const listed = await engine.run(['ps', '--all', '--filter', `name=${containerOf(id)}`, '--format', '{{.Names}} {{.Status}}'])
  const status = listed.split('\n').find((line) => line.startsWith(`${containerOf(id)} `))
  return status === undefined ? null : / Up /.test(status) ? 'running' : 'exited'
}

export async function stopContainer(engine: Engine, id: string): Promise<void> {
  await engine.run(['stop', '-t', '5', containerOf(id)])
}

export async function removeContainer(engine: Engine, id: string): Promise<void> {
  await engine.try(['rm', '--force', '--volumes', containerOf(id)])
  if ((await readContainerState(engine, id)) !== null) throw new Error('The container of this space could not be removed.')
}

/** When it was started last. Null: nobody can tell. */
export async function readLastStart(engine: Engine, id: string): Promise<string | null> {
  const { output } = await engine.try(['container', 'inspect', '--format', '{{.State.StartedAt}}', containerOf(id)])
  return output.trim() || null
}

/** The spaces whose containers this server has made in this place. Another server's are none of its business. */
export async function listOwnContainers(engine: Engine, serverId: string): Promise<string[]> {
  const listed = await engine.run(['ps', '--all', '--filter', `label=${serverLabel}=${serverId}`, '--format', '{{.Names}}'])
  return listed.split('\n').flatMap((name) => /^morvalen-(s-[a-z0-9]+)$/.exec(name)?.[1] ?? [])
}

const inspected = z.tuple([z.string(), z.record(z.string(), z.string()).nullable()])

/** What the user may still know of a space that this server has forgotten. */
export async function describeContainer(engine: Engine, id: string): Promise<ForgottenSpace> {
  // Podman 4 takes "{{json .}}" for all containers that were asked for.
  const format = '[{{json .Created}},{{json .Config.Labels}}]'
  const [createdAt, labels] = inspected.parse(JSON.parse(await engine.run(['container', 'inspect', '--format', format, containerOf(id)])))
  return { id, container: containerOf(id), name: labels?.[nameLabel] ?? id, createdAt }
}
