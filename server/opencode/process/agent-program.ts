import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Environment, StartProgram } from '../../environment'
import { basicAuthorization, type Target } from '../link/http-request'

/** What this server can start as its agent, and how it learns where that listens. */
export type AgentProgram = {
  /** The user's own OpenCode; null: the demonstration agent. */
  binary: string | null
  command: string
  arguments: string[]
  /** Windows runs scripts only through a shell. */
  isScript?: boolean
  /** Missing: as a process of its own. */
  start?: StartProgram
  variables: Record<string, string>
  /** What else its words must not tell the log. */
  secrets?: string[]
  /** The program ends in good order when its standard input does, also after the end of a server that was killed. */
  endsWithInput: boolean
  /** Rejects when `signal` fires. */
  findTarget(child: ChildProcessWithoutNullStreams, signal: AbortSignal): Promise<Target>
  /** Why a program that ran and never answered can't be the agent. Null: it may have trouble of its own. */
  explainSilence?(): Promise<Error | null>
}

export function demonstrationAgent({ agentCommand, dataDirectory }: Pick<Environment, 'agentCommand' | 'dataDirectory'>): AgentProgram {
  const secret = randomBytes(24).toString('base64url')
  return {
    ...agentCommand,
    binary: null,
    variables: {
      MORVALEN_AGENT_PORT: '0',
      MORVALEN_AGENT_DATA: join(dataDirectory, 'agent'),
      MORVALEN_AGENT_SECRET: secret,
      // Somebody holds its standard input, and its end means the end of that program.
      MORVALEN_AGENT_PARENT: '1',
    },
    endsWithInput: true,
    /** The agent tells its port in one line of JSON as soon as it listens. */
    findTarget: (child, signal) =>
      new Promise((resolve, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason))
        createInterface({ input: child.stdout }).on('line', (line) => {
          const port = /^\{.*"port": ?(\d+)/.exec(line)?.[1]
          if (port) resolve({ url: `http://127.0.0.1:${port}`, authorization: basicAuthorization('opencode', secret) })
        })
      }),
  }
}
