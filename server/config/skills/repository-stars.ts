import { z } from 'zod'
import type { Environment } from '../../environment'
import { readSource } from './skill-repository'

/** Nobody waits for them: the repository itself is being cloned meanwhile. */
const longestAnswer = 3_000

const facts = z.object({ stargazers_count: z.number().int() })

/** How many people on GitHub like a repository. Undefined: it lies elsewhere, or nobody can tell. */
export async function countStars({ hostServiceUrl }: Pick<Environment, 'hostServiceUrl'>, source: string): Promise<number | undefined> {
  const [, name] = /^(?:https:\/\/|ssh:\/\/git@|git@)github\.com[/:]([\w.-]+\/[\w.-]+?)(?:\.git)?\/?$/i.exec(readSource(source)) ?? []
  if (!name) return undefined
  try {
    const headers = { accept: 'application/vnd.github+json', 'user-agent': 'morvalen' }
    const api = hostServiceUrl ? `${hostServiceUrl}/api.github.com` : 'https://api.github.com'
    const response = await fetch(`${api}/repos/${name}`, { headers, signal: AbortSignal.timeout(longestAnswer) })
    return response.ok ? facts.parse(await response.json()).stargazers_count : undefined
  } catch {
    return undefined
  }
}
