import { gitlabInstance, normalizeInstance, type SourceControlInstance } from '../../src/contract/source-control'
import { outerVariables } from '../processes/outer-variables'
import { runProgram } from '../processes/run-program'
import { HostAway } from './ask-host'

const longestLook = 10_000

/** Of whoever is signed in with "gh" or "glab" on this machine. Null: nobody is, or it isn't installed. */
export async function readCliToken({ provider, instance }: SourceControlInstance): Promise<string | null> {
  const [program, args] =
    provider === 'github'
      ? (['gh', ['auth', 'token', '--hostname', instance]] as const)
      : (['glab', ['config', 'get', 'token', '--host', new URL(instance).host]] as const)
  const env = provider === 'github' ? outerVariables() : gitlabVariables(instance)
  const { code, output, isMissing } = await runProgram(program, args, { longest: longestLook, env })
  if (code === null && !isMissing) throw new HostAway(instance, `“${program}” doesn’t say who is signed in to ${instance}.`)
  return (code === 0 && output.trim()) || null
}

/** A token in the environment is meant for one host, but "glab" names it for each that it is asked about. */
function gitlabVariables(instance: string): NodeJS.ProcessEnv {
  const { GITLAB_TOKEN, GITLAB_ACCESS_TOKEN, OAUTH_TOKEN, ...others } = outerVariables()
  const host = others.GITLAB_HOST || others.GITLAB_URI || others.GL_HOST || gitlabInstance.instance
  const isMeant = normalizeInstance({ provider: 'gitlab', instance: host })?.instance === instance
  return isMeant ? { ...others, GITLAB_TOKEN, GITLAB_ACCESS_TOKEN, OAUTH_TOKEN } : others
}
