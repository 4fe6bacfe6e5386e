/*
 * Prepares what runs inside a space and describes how it is started. writePrograms fills a folder
 * with the scripts and chooses between the built agent and OpenCode; its answer has the shape that
 * spaceAgent takes, which adds variables, a secret and the folder to make a full AgentOrder.
 * Neither of them starts anything: the order is sent through the pipes of the child only when
 * findTarget is called. The paths in the orders are those in the container, below programFolder,
 * and not those of the folder that was written to.
 */
import { randomBytes } from 'node:crypto'
import { copyFile, mkdir, open, readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { homedir } from 'node:os'
import { fileURLToPath } from 'node:url'
import { readSetting } from '../../../src/contract/settings'
import { basicAuthorization } from '../../opencode/link/http-request'
import type { AgentProgram } from '../../opencode/process/agent-program'
import type { Services } from '../../services'
import type { Engine } from '../engine/engine'
import { insideMark } from '../refusals'
import { SpaceError } from '../space-error'
import { type AgentOrder, reachAgent } from './pipes'

/** Where the server's own programs lie in every space. */
export const programFolder = '/opt/morvalen'
const spaceProcess = `${programFolder}/space-process.js`
const copiedOpenCode = `${programFolder}/opencode`

/** How one of them is started there. It ends when its standard input does. */
export const insideCommand = (container: string, ...role: string[]) => ['exec', '-i', container, 'node', spaceProcess, ...role]

/**
 * Compares the first four bytes with the mark of ELF, the format of Linux programs. A file that
 * cannot be opened, or is shorter than that, counts as none. On Windows and macOS the answer is
 * false without a look, since a program from there would not run in the container.
 */
async function isLinuxProgram(path: string): Promise<boolean> {
  if (process.platform !== 'linux') return false
  const file = await open(path).catch(() => null)
  const { buffer } = (await file?.read(Buffer.alloc(4), 0, 4, 0)) ?? {}
  await file?.close()
  return buffer?.toString('latin1') === '\x7fELF'
}

/** Writes the programs that a space needs into this folder, and answers how its agent is started. It is of the same kind as outside. */
export async function writePrograms(
  { environment, settings }: Pick<Services, 'environment' | 'settings'>,
  folder: string,
): Promise<Pick<AgentOrder, 'command' | 'arguments'>> {
  // The last argument is taken as the path of the agent's script. Its folder is also where the
  // other scripts are copied from.
  const builtAgent = environment.agentCommand.arguments.at(-1) ?? ''
  if (!builtAgent.endsWith('.js'))
    throw new SpaceError('start_failed', 'Isolated spaces need the built program. Run "npm run build", then start the server from it.')
  await mkdir(join(folder, 'server'), { recursive: true })
  await copyFile(fileURLToPath(new URL('space-process.js', import.meta.url)), join(folder, 'space-process.js'))
  // Makes Node.js read the .js files in this folder as ES modules, which is how space-process.js
  // is written.
  await writeFile(join(folder, 'package.json'), '{ "type": "module" }\n')
  // All scripts beside the agent come along; filesOrder counts on a space-files.js among them.
  const files = (await readdir(dirname(builtAgent))).filter((name) => name.endsWith('.js'))
  await Promise.all(files.map((name) => copyFile(join(dirname(builtAgent), name), join(folder, 'server', name))))

  const binary = environment.fixedProgram?.binary ?? readSetting(settings.read(), 'opencodeBinary')
  if (!binary && environment.openCodeUrl === null) return { command: 'node', arguments: [`${programFolder}/server/agent.js`] }
  // Only a leading ~ before a slash is replaced: with the home /home/me, ~/bin/opencode becomes
  // /home/me/bin/opencode, while ~other/bin stays as it is.
  const path = binary?.replace(/^~(?=[\\/])/, homedir())
  const runsThere = path !== undefined && (await isLinuxProgram(path))
  if (runsThere) await copyFile(path, join(folder, 'opencode'))
  // Without a copy the bare name is used, so the container must have an opencode of its own on its
  // PATH.
  return { command: runsThere ? copiedOpenCode : 'opencode', arguments: ['serve', '--service'] }
}

type Place = { engine: Engine; container: string; folder: string }

type Given = { /** Variables that nobody else may learn. */ keys: Record<string, string>; variables: Record<string, string> }

/** The agent of a space, as something that this server starts. */
export function spaceAgent(
  { engine, container, folder }: Place,
  program: Pick<AgentOrder, 'command' | 'arguments'>,
  { keys, variables: given }: Given,
): AgentProgram {
  // writePrograms answers "node" for the built agent alone, so the command tells the two kinds
  // apart.
  const isOpenCode = program.command !== 'node'
  const secret = randomBytes(24).toString('base64url')
  // A new folder for each call: space-process.js waits for a registration file in it, and must not
  // take one that an earlier start left behind.
  const stateFolder = `${programFolder}/state-${randomBytes(6).toString('hex')}`
  const variables: Record<string, string> = isOpenCode
    ? { XDG_STATE_HOME: stateFolder }
    : {
        MORVALEN_AGENT_PORT: '0',
        MORVALEN_AGENT_DATA: `${programFolder}/data`,
        MORVALEN_AGENT_SECRET: secret,
        MORVALEN_AGENT_PARENT: '1',
      }
  // The later spread wins, so neither a key nor a given variable can replace the state folder or
  // the secret that are set above.
  const order: AgentOrder = {
    ...program,
    folder,
    variables: { ...keys, ...given, ...variables },
    registration: isOpenCode ? `${stateFolder}/opencode/service.json` : null,
  }
  // This command line only starts space-process.js. Keys and variables travel in the order
  // instead, so they appear neither here nor in the `variables` below.
  const { file, arguments: words } = engine.commandLine(insideCommand(container, 'agent'))
  return {
    binary: isOpenCode ? program.command : null,
    command: file,
    arguments: words,
    variables: {},
    secrets: [secret, ...Object.values(keys)],
    endsWithInput: true,
    async findTarget(child, signal) {
      const { port, password } = await reachAgent(child, order, signal)
      // OpenCode writes its password into the registration file. The built agent only prints its
      // port, so no password comes back and the secret from its variables is used.
      return { url: `http://127.0.0.1:${port}`, authorization: basicAuthorization('opencode', password ?? secret) }
    },
  }
}

/** What answers for the files of a space. Only who shows this secret gets an answer. */
export function filesOrder(folder: string, secret: string): AgentOrder {
  // With no registration file, the port is read from the line of JSON that the program prints. The
  // folder is given twice: as the argument it serves, and as its working directory.
  return {
    command: 'node',
    arguments: [`${programFolder}/server/space-files.js`, folder, `${programFolder}/files`],
    variables: { SPACE_FILES_SECRET: secret, [insideMark]: '1' },
    folder,
    registration: null,
  }
}
