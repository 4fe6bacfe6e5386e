import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { ConfigScope } from '../../src/contract/config'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { refusal } from '../files/file-failures'
import { readDirectory } from '../files/searched-folder'
import type { Workspace } from '../files/workspace'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'

// OpenCode reads the user's own configuration and that of the project: of every folder from the project's root down to the
// one at work. The lower a folder, the more it counts.

export type ConfigPlace = {
  scope: ConfigScope
  /** Holds definitions in `agents`, `commands`, `skills` and `plugins`. */
  folder: string
  /** The project folder, or the user's home: where other tools have their folders. */
  root: string
  /** What counts most first. A new one gets the last name. */
  documents: string[]
}

/** What a call is about: a project, or only the user's own configuration. */
export type ConfigTarget = {
  directory: string | null
  /** What counts most first. */
  places: ConfigPlace[]
}

export function userConfigFolder(): string {
  return process.env.OPENCODE_CONFIG_DIR || join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode')
}

const documentNames = ['opencode.jsonc', 'opencode.json']

export function userPlace(): ConfigPlace {
  const folder = userConfigFolder()
  return { scope: 'user', folder, root: homedir(), documents: documentNames.map((name) => join(folder, name)) }
}

function projectPlace(root: string): ConfigPlace {
  const folder = join(root, '.opencode')
  const documents = [folder, root].flatMap((place) => documentNames.map((name) => join(place, name)))
  return { scope: 'project', folder, root, documents }
}

export async function findTarget(directory: string | null): Promise<ConfigTarget> {
  const folders = directory === null ? [] : await foldersUpToRepository(directory)
  return { directory, places: [...folders.map(projectPlace), userPlace()] }
}

async function foldersUpToRepository(directory: string): Promise<string[]> {
  const folders: string[] = []
  for (let folder = directory; ; folder = dirname(folder)) {
    folders.push(folder)
    if (await stat(join(folder, '.git')).catch(() => null)) return folders
    // Without a repository the folder stands for itself.
    if (dirname(folder) === folder) return [directory]
  }
}

/** The configuration that a request names by its folder. `isReading`: nothing is to be changed there. */
export async function readTarget(request: Request, workspace: Workspace, isReading = request.method === 'GET'): Promise<ConfigTarget> {
  // An isolated space has a configuration of its own, which nobody changes from here. What the user has for all projects shows there, too.
  if (isReading && spaceIdOfDirectory(requestDirectory(request))) return findTarget(null)
  return findKnownTarget(readDirectory(request), workspace)
}

export async function findKnownTarget(directory: string | null, workspace: Workspace): Promise<ConfigTarget> {
  if (directory !== null && !(await isKnown(directory, workspace))) throw refusal('outside-workspace')
  return findTarget(directory)
}

const settingsDelay = 2_000
const pause = 250

/** A project that a window has just added comes with its next settings, a moment later. */
async function isKnown(directory: string, workspace: Workspace): Promise<boolean> {
  for (let waited = 0; waited <= settingsDelay; waited += pause) {
    if (await workspace.contains(directory)) return true
    await wait(pause)
  }
  return false
}

/** Where new things of this scope go. */
export function placeFor({ places }: ConfigTarget, scope: ConfigScope): ConfigPlace {
  const place = places.find((candidate) => candidate.scope === scope)
  if (!place) throw new HttpFailure(400, 'Choose a project first.', { code: 'project-missing' })
  return place
}
