import { join } from 'node:path'
import { HttpFailure } from '../../http/failure'
import type { Services } from '../../services'
import { makeTemporaryFolder, removeTemporaryFolder } from '../../storage/temporary-folder'
import { readVersion, UnusableOpenCode } from '../link/read-version'
import { AgentProcess } from './agent-process'
import { installedOpenCode } from './installed-opencode'

/**
 * Starts this program beside the agent at work, with data of its own, and ends it again. Rejects with a sentence for the user when
 * it is no OpenCode that can be used.
 */
export async function tryOpenCode({ environment, variables }: Pick<Services, 'environment' | 'variables'>, binary: string): Promise<void> {
  const folder = await makeTemporaryFolder()
  const agent = new AgentProcess({
    environment,
    log: { info: () => {}, warn: () => {} },
    chooseProgram: () => installedOpenCode(binary, join(folder, 'state'), { XDG_DATA_HOME: join(folder, 'data') }),
    readVariables: () => variables.read(null),
  })
  try {
    await readVersion(await agent.reach())
  } catch (error) {
    if (error instanceof UnusableOpenCode) throw new HttpFailure(422, error.message)
    const lines = agent.history.lastManagedOpenCodeProcess?.stderrTail?.trim().split('\n') ?? []
    const said = lines.find((line) => /error/i.test(line)) ?? lines.at(-1)
    throw new HttpFailure(422, [(error as Error).message, said].filter(Boolean).join(' '))
  } finally {
    await agent.close()
    await removeTemporaryFolder(folder)
  }
}
