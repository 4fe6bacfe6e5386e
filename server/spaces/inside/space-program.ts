import { randomBytes } from 'node:crypto'
import { copyFile, cp, mkdir, open, readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { homedir } from 'node:os'
import { fileURLToPath } from 'node:url'
import { readSetting } from '../../../src/contract/settings'
import { basicAuthorization } from '../../opencode/link/http-request'
import type { AgentProgram } from '../../opencode/process/agent-program'
import type { Services } from '../../services'
import type { Engine } from '../engine/engine'
import { SpaceError } from '../space-error'
import { type AgentOrder, reachAgent } from './pipes'

/** Where the server's own programs lie in every space. */
export const programFolder = '/opt/morvalen'
const spaceProcess = `${programFolder}/space-process.js`
const copiedOpenCode = `${programFolder}/opencode`

/** How one of them is started there. It ends when its standard input does. */
export const insideCommand = (container: string, ...role: string[]) => ['exec', '-i', container, 'node', spaceProcess, ...role]

type Choice = { kind: 'demonstration'; folder: string } | { kind: 'opencode'; binary: string | null }

/** In a space works the same kind of agent as outside. `binary`: a program of this machine that runs there, too. */
async function chooseAgent({ environment, settings }: Pick<Services, 'environment' | 'settings'>): Promise<Choice> {
  const binary = environment.fixedProgram?.binary ?? readSetting(settings.read(), 'opencodeBinary')
  if (binary || environment.openCodeUrl !== null) {
    const path = binary?.replace(/^~(?=[\\/])/, homedir())
    return { kind: 'opencode', binary: path && (await isLinuxProgram(path)) ? path : null }
  }
  const program = environment.agentCommand.arguments.at(-1) ?? ''
  if (!program.endsWith('.js')) throw new SpaceError('start_failed', 'Isolated spaces need the built program. Run "npm run build", then start the server from it.')
  return { kind: 'demonstration', folder: dirname(program) }
}

async function isLinuxProgram(path: string): Promise<boolean> {
  if (process.platform !== 'linux') return false
  const file = await open(path).catch(() => null)
  const { buffer } = (await file?.read(Buffer.alloc(4), 0, 4, 0)) ?? {}
  await file?.close()
  return buffer?.toString('latin1') === '\x7fELF'
}

/** Writes the programs that a space needs into this folder, and answers how its agent is started. */
export async function writePrograms(services: Pick<Services, 'environment' | 'settings'>, folder: string): Promise<Pick<AgentOrder, 'command' | 'arguments'>> {
  const agent = await chooseAgent(services)
  await mkdir(folder, { recursive: true })
  await copyFile(fileURLToPath(new URL('space-process.js', import.meta.url)), join(folder, 'space-process.js'))
  await writeFile(join(folder, 'package.json'), '{ "type": "module" }\n')
  if (agent.kind === 'opencode') {
    if (agent.binary) await copyFile(agent.binary, join(folder, 'opencode'))
    return { command: agent.binary ? copiedOpenCode : 'opencode', arguments: ['serve', '--service'] }
  }
  const files = (await readdir(agent.folder)).filter((name) => name.endsWith('.js'))
  await mkdir(join(folder, 'agent'), { recursive: true })
  await Promise.all(files.map((name) => cp(join(agent.folder, name), join(folder, 'agent', name))))
  return { command: 'node', arguments: [`${programFolder}/agent/agent.js`] }
}

type Place = { engine: Engine; container: string; folder: string }

/** The agent of a space, as something that this server starts. `keys`: variables that nobody else may learn. */
export function spaceAgent({ engine, container, folder }: Place, program: Pick<AgentOrder, 'command' | 'arguments'>, keys: Record<string, string>): AgentProgram {
  const isOpenCode = program.command !== 'node'
  const secret = randomBytes(24).toString('base64url')
  const stateFolder = `${programFolder}/state-${randomBytes(6).toString('hex')}`
  const variables: Record<string, string> = isOpenCode ? { XDG_STATE_HOME: stateFolder } : {
    MORVALEN_AGENT_PORT: '0', MORVALEN_AGENT_DATA: `${programFolder}/data`, MORVALEN_AGENT_SECRET: secret, MORVALEN_AGENT_PARENT: '1',
  }
  const order: AgentOrder = {
    ...program, folder, variables: { ...keys, ...variables }, registration: isOpenCode ? `${stateFolder}/opencode/service.json` : null,
  }
  return {
    binary: isOpenCode ? program.command : null,
    command: engine.program,
    arguments: insideCommand(container, 'agent'),
    variables: {},
    secrets: [secret, ...Object.values(keys)],
    endsWithInput: true,
    async findTarget(child, signal) {
      const { port, password } = await reachAgent(child, order, signal)
      return { url: `http://127.0.0.1:${port}`, authorization: basicAuthorization('opencode', password ?? secret) }
    },
  }
}
