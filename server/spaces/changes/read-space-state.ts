import type { Engine } from '../engine/engine'
import { SpaceError } from '../space-error'

// What git says in a space is an agent's word. It is only taken for ids, names and packed objects, which are checked here.

type Place = { engine: Engine; container: string; folder: string }

const inFolder = (folder: string, script: string) => ['sh', '-c', `cd "$1" && ${script}`, 'sh', folder]

/** In milliseconds. */
const longestLook = 5 * 60_000
const largestPack = 512 * 1024 * 1024

/**
 * The same files always give the same commit, and the space's own index stays as it is. Git takes in no repository that has no commit
 * yet, and says so by its place among the files that it doesn't know.
 */
const commitFiles = `
  index=$(mktemp) && { cp "$(git rev-parse --git-dir)/index" "$index" || rm "$index"; } 2>/dev/null
  export GIT_INDEX_FILE="$index" GIT_AUTHOR_DATE='@0 +0000' GIT_COMMITTER_DATE='@0 +0000'
  git add --all --ignore-errors >/dev/null 2>&1; tree=$(git write-tree) &&
  git -c user.name=space -c user.email=space commit-tree "$tree" -m space &&
  git ls-files --others --exclude-standard --directory --no-empty-directory -z; rm -f "$index"`

/** Keeps all files of the space as they are now in a commit of its own repository. `leftOut`: what could not be kept. */
export async function commitSpaceFiles({ engine, container, folder }: Place): Promise<{ commit: string; leftOut: string[] }> {
  const { output } = await engine.try(['exec', container, ...inFolder(folder, commitFiles)], { longest: longestLook })
  const [, commit, names = ''] = /^([0-9a-f]{40}|[0-9a-f]{64})\n([^]*)$/.exec(output) ?? []
  if (commit) return { commit, leftOut: names.split('\0').filter(Boolean) }
  throw new SpaceError('patch_not_possible', 'The git repository in this space is damaged, so its changes cannot be read.')
}

/** The objects of this commit that are newer than `start`. */
export function readSpacePack({ engine, container, folder }: Place, commit: string, start: string): Promise<Buffer> {
  const command = inFolder(folder, 'git pack-objects --revs --stdout -q')
  return engine.read(container, command, { input: `${commit}\n^${start}\n`, most: largestPack })
}

/** Files with conflicts that nobody has resolved. */
export async function listUnmerged({ engine, container, folder }: Place): Promise<string[]> {
  const { output } = await engine.try(['exec', container, ...inFolder(folder, 'git diff --name-only --diff-filter=U -z')], { longest: longestLook })
  return output.split('\0').filter(Boolean)
}
