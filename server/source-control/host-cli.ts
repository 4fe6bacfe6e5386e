import type { SourceControlInstance } from '../../src/contract/source-control'
import { runProgram } from '../processes/run-program'
import { HostAway } from './host-api'

const longestLook = 10_000

/** Of whoever is signed in with "gh" or "glab" on this machine. Null: nobody is, or it isn't installed. */
export async function readCliToken({ provider, instance }: SourceControlInstance): Promise<string | null> {
  const [program, args] = provider === 'github'
    ? ['gh', ['auth', 'token', '--hostname', instance]] as const
    : ['glab', ['config', 'get', 'token', '--host', new URL(instance).host]] as const
  const { code, output, isMissing } = await runProgram(program, args, { longest: longestLook })
  if (code === null && !isMissing) throw new HostAway(`“${program}” doesn’t say who is signed in to ${instance}.`)
  return (code === 0 && output.trim()) || null
}
