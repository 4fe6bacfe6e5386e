import { isAbsolute, join } from 'node:path'
import type { Project, WorktreeDirectory } from '@opencode-ai/client'
import { z } from 'zod'
import { pathPart, readInput } from '../../http/input'
import type { Kernel, RouteGroup } from '../../kernel'
import { changeWithGit, git, type GitResult } from '../../tools/files/git'

const creation = z.object({
  strategy: z.string(),
  from: z.string().optional(),
  directory: z.string().refine(isAbsolute),
  name: z.string().optional(),
})
const removal = z.object({ directory: z.string(), force: z.boolean() })

export const worktreeRoutes: RouteGroup = (routes, kernel) => {
  const path = '/api/worktree/:project'

  routes.get(path, async (context) => {
    const project = await kernel.projects.get(pathPart(context, 'project'))
    return context.json(project ? await listWorktrees(project) : [])
  })

  routes.post(path, async (context) => {
    const project = await kernel.projects.get(pathPart(context, 'project'))
    if (!project) return failure('There is no such project.')
    const input = await readInput(context, creation)
    if (input.strategy.trim() !== 'git') return failure(`Worktrees cannot be made by "${input.strategy}", only by "git".`)
    const directory = input.name ? join(input.directory, folderName(input.name)) : input.directory
    const branch = input.name ? ['-b', input.name] : ['--detach']
    const made = await changeWithGit(input.from ?? project.canonical, ['worktree', 'add', ...branch, '--', directory])
    if (made.code !== 0) return failure(reason(made))
    await refresh(kernel, project)
    return context.json({ directory })
  })

  routes.delete(path, async (context) => {
    const project = await kernel.projects.get(pathPart(context, 'project'))
    if (!project) return failure('There is no such project.')
    const { directory, force } = await readInput(context, removal)
    const isKnown = (await listWorktrees(project)).some((worktree) => worktree.directory === directory && worktree.strategy)
    if (!isKnown) return failure(`${directory} is no worktree of this project.`)
    const removed = await changeWithGit(project.canonical, ['worktree', 'remove', ...(force ? ['--force', '--force'] : []), '--', directory])
    if (removed.code !== 0) return failure(reason(removed), !force && /--force|locked|modified/.test(removed.stderr))
    await refresh(kernel, project)
    return context.body(null, 204)
  })

  routes.post(`${path}/refresh`, async (context) => {
    const project = await kernel.projects.get(pathPart(context, 'project'))
    if (!project) return failure('There is no such project.')
    await changeWithGit(project.canonical, ['worktree', 'prune'])
    await refresh(kernel, project)
    return context.body(null, 204)
  })
}

/** The main folder first, which has no strategy because nothing here made it. */
async function listWorktrees({ canonical }: Project): Promise<WorktreeDirectory[]> {
  const listed = await git(canonical, ['worktree', 'list', '--porcelain', '-z'])
  const folders = listed.stdout.split('\0').filter((line) => line.startsWith('worktree ')).map((line) => line.slice('worktree '.length))
  if (folders.length === 0) return [{ directory: canonical }]
  return folders.map((directory, index) => (index === 0 ? { directory } : { directory, strategy: 'git' }))
}

async function refresh(kernel: Kernel, project: Project): Promise<void> {
  const others = (await listWorktrees(project)).filter((worktree) => worktree.strategy).map((worktree) => worktree.directory)
  await kernel.projects.setSandboxes(project.id, others)
  kernel.publish('worktree.updated', { projectID: project.id }, { directory: project.canonical })
}

function folderName(name: string): string {
  return name.replace(/[^\p{L}\p{N}._-]+/gu, '-').replace(/^[.-]+/, '') || 'worktree'
}

function reason({ stderr }: GitResult): string {
  return stderr.trim().split('\n').findLast((line) => line.startsWith('fatal: '))?.slice('fatal: '.length) ?? 'git refused.'
}

/** This group has an error form of its own. */
function failure(message: string, forceRequired = false): Response {
  return Response.json({ name: 'WorktreeError', data: { message, ...(forceRequired ? { forceRequired } : {}) } }, { status: 400 })
}
