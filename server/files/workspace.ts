import { homedir } from 'node:os'
import { dirname, isAbsolute, join } from 'node:path'
import { findCheckout } from '../git/checkout'
import { rememberWorktrees } from '../git/repository'
import type { Services } from '../services'
import type { SettingsFile } from '../settings/settings-file'
import { isSameOrBelow, resolveLinks } from './paths'

/** How long a known folder stays known without being looked up again. */
const knownFor = 60_000
/** A path that seems to lie outside may lie in a folder that became known just now. */
const unknownFor = 250

export type Workspace = {
  /** Where chats without a project work. */
  chatsRoot: string
  /** The directory last set as OpenCode's working directory. */
  currentDirectory(): string
  setCurrentDirectory(directory: string): void
  /** Whether this absolute path, links resolved, lies in a known directory. */
  contains(path: string): Promise<boolean>
  /** Whether calls may write and delete there: the home folder counts only when it is a project. */
  mayChange(path: string): Promise<boolean>
}

/** The folders that callers may see. The sessions are first asked with the first question, so they may be opened later. */
export function createWorkspace(services: Pick<Services, 'environment' | 'settings' | 'sessions'>): Workspace {
  const chatsRoot = join(services.environment.dataDirectory, 'chats')
  let currentDirectory = services.environment.workingDirectory
  let known: { since: number; folders: Promise<ReadonlySet<string>> } | null = null
  /** Most paths lie in one of these, and they are known without a question to git. */
  let projects: { since: number; folders: Promise<ReadonlySet<string>> } | null = null

  function projectFolders(): Promise<ReadonlySet<string>> {
    const now = performance.now()
    if (!projects || now - projects.since > knownFor) projects = { since: now, folders: resolveAll(registeredProjects(services.settings)) }
    return projects.folders
  }

  async function findKnownFolders(): Promise<ReadonlySet<string>> {
    const projects = await listProjectFolders(services.settings)
    const folders = new Set([...projects, ...services.sessions.knownDirectories(), chatsRoot, legacyChatsRoot(), currentDirectory])
    return resolveAll(folders)
  }

  function knownFolders(maxAge: number): Promise<ReadonlySet<string>> {
    const now = performance.now()
    if (!known || now - known.since > maxAge) known = { since: now, folders: findKnownFolders() }
    return known.folders
  }

  services.settings.onChange((keys) => {
    if (keys.has('projects')) known = projects = null
  })

  return {
    chatsRoot,
    currentDirectory: () => currentDirectory,
    setCurrentDirectory(directory) {
      currentDirectory = directory
      known = null
    },
    async contains(path) {
      const place = await resolveLinks(path).catch(() => null)
      if (place === null) return false
      if (isInOneOf(place, await projectFolders())) return true
      return isInOneOf(place, await knownFolders(knownFor)) || isInOneOf(place, await knownFolders(unknownFor))
    },
    async mayChange(path) {
      if (!(await this.contains(path))) return false
      const resolve = (named: string) => resolveLinks(named).catch(() => named)
      const [place, home, projects] = await Promise.all([
        resolve(path),
        resolve(homedir()),
        Promise.all(registeredProjects(services.settings).map(resolve)),
      ])
      // Nobody hands over all they have by starting the server, or a chat, in their home folder.
      const isCovered = async (maxAge: number) => {
        const folders = [...(await knownFolders(maxAge))].filter((folder) => !isSameOrBelow(home, folder) || projects.includes(folder))
        return isInOneOf(place, new Set(folders))
      }
      return (await isCovered(knownFor)) || isCovered(unknownFor)
    },
  }
}

async function resolveAll(folders: Iterable<string>): Promise<ReadonlySet<string>> {
  const resolved = await Promise.all([...folders].filter(isAbsolute).map((folder) => resolveLinks(folder).catch(() => null)))
  return new Set(resolved.filter((folder) => folder !== null))
}

/** Starting a process holds up everybody else, and people have hundreds of projects. */
const projectsAtOnce = 4

/** Registered projects, and every worktree of their repositories. */
export async function listProjectFolders(settings: SettingsFile): Promise<string[]> {
  const projects = registeredProjects(settings)
  const folders = [...projects]
  const waiting = projects.values()
  await Promise.all(
    Array.from({ length: projectsAtOnce }, async () => {
      for (const project of waiting) folders.push(...(await listWorktrees(project)))
    }),
  )
  return folders
}

/** Where chats without a project lay before they moved to the data folder. */
export function legacyChatsRoot(): string {
  return join(homedir(), '.config', 'morvalen', 'chats')
}

function registeredProjects(settings: SettingsFile): string[] {
  const { projects } = settings.read()
  if (!Array.isArray(projects)) return []
  const paths = projects.map((project: { path?: unknown } | null) => project?.path)
  return paths.filter((path) => typeof path === 'string' && isAbsolute(path)) as string[]
}

async function listWorktrees(project: string): Promise<string[]> {
  const checkout = await findCheckout(project).catch(() => null)
  const worktrees = checkout && (await rememberWorktrees(checkout).catch(() => null))
  // A repository can name any folder as its worktree. It is one when that folder says so too.
  const own = (worktrees ?? []).map(async ({ path }) => {
    const found = await findCheckout(path).catch(() => null)
    return found?.sharedData === checkout!.sharedData && found.root === (await resolveLinks(path)) ? [path] : []
  })
  return (await Promise.all(own)).flat()
}

function isInOneOf(path: string, folders: ReadonlySet<string>): boolean {
  for (let folder = path; ; folder = dirname(folder)) {
    if (folders.has(folder)) return true
    if (folder === dirname(folder)) return false
  }
}
