import { innerCheckouts, readFilters } from '../../git/run/file-programs'
import { startQuestion } from '../../git/run/start-git'
import { follow } from '../../processes/run-program'

export type SnapshotGit = {
  /** Where objects lie, and the index of one folder. */
  store: string
  index: string
  folder: string
}

export class TookTooLong extends Error {}

// The user's and the system's configuration stay out: bytes stay as they are.
const ownSettings = {
  'core.autocrlf': 'false',
  'core.looseCompression': '1',
  'core.symlinks': 'true',
  'advice.addEmbeddedRepo': 'false',
  'gc.auto': '0',
}

type Options = { input?: string; timeout?: number; allowedCodes?: number[]; pathPatterns?: boolean; settings?: Record<string, string> }

/** Runs git on the agent's own object store with `folder` as its working tree. Rejects with git's complaint. */
export async function runSnapshotGit(place: SnapshotGit, args: string[], options: Options = {}): Promise<string> {
  const variables = {
    GIT_DIR: place.store,
    GIT_WORK_TREE: place.folder,
    GIT_INDEX_FILE: place.index,
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_LITERAL_PATHSPECS: options.pathPatterns ? '0' : '1',
  }
  const signal = options.timeout === undefined ? undefined : AbortSignal.timeout(options.timeout)
  // Begun a second time, each of these commands ends as it would have the first time.
  const child = startQuestion(place.folder, args, { settings: { ...ownSettings, ...options.settings }, variables, input: options.input })
  const { code, output, messages } = await follow(child, place.folder, { signal })
  if (code === 0 || (code !== null && options.allowedCodes?.includes(code))) return output
  throw signal?.aborted ? new TookTooLong(`git ${args[0]} took too long`) : new Error(messages.trim() || `git ${args[0]} failed`)
}

/** Repositories inside the folder are looked into by git when it notes the folder's state. Their filters must not run. */
export async function withoutInnerFilters(place: SnapshotGit): Promise<Record<string, string>> {
  const inner = await innerCheckouts(place.folder, await runSnapshotGit(place, ['ls-files', '-z', '--stage']))
  return inner.length > 0 ? (await readFilters(inner)).settings : {}
}
