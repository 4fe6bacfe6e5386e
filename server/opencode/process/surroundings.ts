import { delimiter } from 'node:path'
import type { ServerHealth } from '../../../src/contract/access'

type Surroundings = Pick<
  NonNullable<ServerHealth['lastOpenCodeLaunchDiagnostics']>,
  'cwd' | 'pathEntryCount' | 'hasShellEnv' | 'shellEnvKeysCount'
>

/** Where a program was started and with what: programs that it can't find are mostly missing in its PATH. */
export function describeSurroundings(cwd: string, variables: NodeJS.ProcessEnv): Surroundings {
  const [, path = ''] = Object.entries(variables).find(([name]) => name.toUpperCase() === 'PATH') ?? []
  return {
    cwd,
    pathEntryCount: path.split(delimiter).filter(Boolean).length,
    // Every shell counts it up. What a desktop starts by itself has none.
    hasShellEnv: variables.SHLVL !== undefined,
    shellEnvKeysCount: Object.keys(variables).length,
  }
}
