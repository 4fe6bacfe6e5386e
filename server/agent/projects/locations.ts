/*
 * Turns a path from a request or a caller into an absolute folder and the project it lies in.
 * Lookups go through `locate`, which keeps one promise for each folder until `evict` drops it; a
 * new lookup also notes the project in the project list. Whether the folder exists is checked
 * apart from that, by the methods that need it.
 */
import type { LocationRef, SessionInboxMovePayload } from '@opencode/client'
import { homedir } from 'node:os'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { requestDirectory } from '../../http/directory'
import { ApiError } from '../http/errors'
import type { AgentLocation } from '../kernel'
import { isDirectory } from './is-directory'
import type { ProjectList } from './project-list'
import { findProjectRoot } from './project-root'

/** Which project a folder belongs to. What was found out is kept until the folder is evicted. */
export class Locations {
  /**
   * Promises rather than results, so that calls at the same time share one search.
   */
  #known = new Map<string, Promise<AgentLocation>>()
  #evictListeners = new Set<(directory: string) => void>()

  constructor(
    private readonly projects: ProjectList,
    private readonly workingDirectory: string,
  ) {}

  /** Refuses calls about a folder that is gone. */
  async ofRequest(request: Request): Promise<AgentLocation> {
    const location = await this.locate(this.directoryOf(request))
    const { directory } = location
    // Asked anew each time, since a kept location can outlive its folder.
    if (await isDirectory(directory)) return location
    throw new ApiError('LocationNotFoundError', `There is no folder ${directory}`, { location: { directory } })
  }

  directoryOf(request: Request): string {
    return absoluteFolder(requestDirectory(request) ?? this.workingDirectory, this.workingDirectory)
  }

  locate(directory: string): Promise<AgentLocation> {
    const folder = absoluteFolder(directory, this.workingDirectory)
    let location = this.#known.get(folder)
    if (!location) {
      location = this.#find(folder)
      this.#known.set(folder, location)
      // A failed search is forgotten, so that the next call tries again.
      location.catch(() => this.#known.delete(folder))
    }
    return location
  }

  /** The same for a folder that work is to begin in: it has to exist. */
  async locateExisting(directory: string): Promise<AgentLocation> {
    const location = await this.locate(directory)
    if (!(await isDirectory(location.directory)))
      throw new ApiError('InvalidRequestError', `There is no folder ${location.directory}`, { field: 'directory' })
    return location
  }

  /**
   * Includes folders whose search is still going on.
   */
  loaded(): LocationRef[] {
    return Array.from(this.#known.keys(), (directory) => ({ directory }))
  }

  evict(directory: string): void {
    // Dropped before the listeners run: one that calls `locate` starts a fresh search. The key is
    // the absolute path that `locate` made.
    this.#known.delete(directory)
    for (const listener of this.#evictListeners) listener(directory)
  }

  onEvict(listener: (directory: string) => void): void {
    this.#evictListeners.add(listener)
  }

  async #find(directory: string): Promise<AgentLocation> {
    const root = await findProjectRoot(directory)
    await this.projects.note(root)
    return { directory, project: { id: root.id, directory: root.directory, canonical: root.canonical } }
  }
}

/** A folder as a session's record names it. `subpath`: where in its project that is; missing at the top. */
export function placeOf({ directory, project }: AgentLocation): SessionInboxMovePayload {
  // For project /a the folder /a/src/x gives 'src/x', with forward slashes on every platform; /a
  // itself gives an empty text, which is left out.
  const subpath = relative(project.directory, directory).split(sep).join('/')
  return { location: { directory }, projectID: project.id, ...(subpath && { subpath }) }
}

function absoluteFolder(directory: string, workingDirectory: string): string {
  if (directory.includes('\0')) throw new ApiError('InvalidRequestError', 'No folder can have this name', { field: 'directory' })
  // '~/a' loses its first character and becomes 'a' below the home folder.
  if (directory === '~' || directory.startsWith('~/')) return join(homedir(), directory.slice(1))
  const path = isAbsolute(directory) ? directory : join(workingDirectory, directory)
  // Resolving makes '/a/b/..' and '/a/' the same key as '/a'.
  return resolve(path)
}
