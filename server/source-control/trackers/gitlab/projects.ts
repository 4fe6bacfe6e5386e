/*
 * Reads projects and derives what the rest needs from them: names, addresses, default branch,
 * parent and permitted ways to merge. It also gives a lookup for the head projects of merge
 * requests that remembers its answers.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { PullReference, RepositoryFacts } from '../../../../src/contract/trackers'
import type { HostClient } from '../host-client'
import { pathOf, repositoryAt } from './references'

const side = z.object({ id: z.number(), path_with_namespace: z.string(), web_url: z.string(), default_branch: z.string().nullish() })
const access = z.object({ access_level: z.number() }).nullish()
const project = side.extend({
  forked_from_project: side.nullish(),
  squash_option: z.string().nullish(),
  permissions: z.object({ project_access: access, group_access: access }).nullish(),
})
export type GitLabProject = z.output<typeof project>

/**
 * A number is taken as a project id, anything else as an owner and name. Failures are left to the
 * caller.
 */
export function readProject(client: HostClient, repository: HostRepository | number): Promise<GitLabProject> {
  return client.read(typeof repository === 'number' ? `/projects/${repository}` : pathOf(repository), project)
}

const developer = 30

export async function readFacts(client: HostClient, repository: HostRepository): Promise<RepositoryFacts> {
  const found = await readProject(client, repository)
  const describe = ({ path_with_namespace, web_url, default_branch }: z.output<typeof side>) => {
    return { ...repositoryAt(path_with_namespace), url: web_url, defaultBranch: default_branch ?? null }
  }
  // Membership may come from the project or its group, and the higher level counts. No project
  // access and a group level of 40 gives 40; neither gives 0, which leaves no merge methods.
  const level = Math.max(found.permissions?.project_access?.access_level ?? 0, found.permissions?.group_access?.access_level ?? 0)
  // The order differs on purpose-relevant ground: "default_on" puts squash first, while an
  // unlisted or absent option gives both with merge first.
  const methods = { never: ['merge'], always: ['squash'], default_on: ['squash', 'merge'] }[found.squash_option ?? ''] ?? [
    'merge',
    'squash',
  ]
  return {
    ...describe(found),
    upstream: found.forked_from_project ? describe(found.forked_from_project) : null,
    mergeMethods: level >= developer ? (methods as RepositoryFacts['mergeMethods']) : [],
  }
}

/** Where the branches of merge requests lie, each project read once. Null: it is gone, or may not be seen. */
export function findHeads(client: HostClient): (id: number | null | undefined) => Promise<PullReference['headRepo']> {
  // The promise is stored, not its result, so lookups made at the same moment share one request.
  // The memory lasts as long as the returned function.
  const known = new Map<number, Promise<PullReference['headRepo']>>()
  return (id) => {
    if (!id) return Promise.resolve(null)
    if (!known.has(id)) {
      const reading = readProject(client, id).then(({ path_with_namespace, web_url }) => ({
        ...repositoryAt(path_with_namespace),
        url: web_url,
      }))
      // The caught promise is what gets stored, so an unreadable project gives null to everyone
      // who asks for it and one lost fork cannot reject a whole list. The failure is remembered as
      // well and not tried again.
      known.set(
        id,
        reading.catch(() => null),
      )
    }
    return known.get(id)!
  }
}
