import type { Engine } from '../engine/engine'
import { stoppedSpace } from '../refusals'
import { describeFailure, SpaceError } from '../space-error'

// What git says in a space is an agent's word. It is only taken for ids, names and packed objects, which are checked here.

type Place = { engine: Engine; container: string; folder: string }

const inFolder = (folder: string, script: string) => ['sh', '-c', `cd "$1" && ${script}`, 'sh', folder]

/** In milliseconds. */
const longestLook = 5 * 60_000
const largestPack = 512 * 1024 * 1024

/**
 * The same files always give the same commit, and the space's own index stays as it is. Git takes in no repository that has no commit
 * yet, and says so by its place among the files that it doesn't know. Of others it keeps only which commit they are at, so the message
 * tells what is in them.
 */
const commitFiles = `
  begin_index() {
    GIT_INDEX_FILE=$(mktemp); cp "$(git rev-parse --git-dir)/index" "$GIT_INDEX_FILE" || rm "$GIT_INDEX_FILE"
    export GIT_INDEX_FILE; git add --all --ignore-errors >/dev/null
  }
  describe_inner() {
    git ls-files --stage -z | tr '\\0' '\\n' | sed -n 's/^160000 [^\t]*\t//p' | while IFS= read -r path; do
      test -e "$path/.git" || continue
      ( cd "$path" || exit; begin_index; echo "$(git rev-parse HEAD) $(git write-tree) $1$path/"; describe_inner "$1$path/"; rm -f "$GIT_INDEX_FILE" )
    done
  }
  list_other_work() {
    known="$(git rev-parse --quiet --verify HEAD) $(git rev-parse --quiet --verify refs/morvalen/start)"
    laid_out=$(git worktree list --porcelain | sed -n 's/^HEAD //p')
    other=$(git rev-list -n 1 --branches --tags $laid_out $(git rev-parse --quiet --verify refs/stash) --not $known --remotes)
    test -n "$other" || return 0
    git for-each-ref --format='%(refname)' refs/heads refs/tags refs/stash | {
      while IFS= read -r ref; do
        test -z "$(git rev-list -n 1 "$ref" --not $known --remotes)" || { echo "$(git rev-parse "$ref") $ref"; other=; }
      done
      test -z "$other" || echo "$other $other"
    }
  }
  begin_index; export GIT_AUTHOR_DATE='@0 +0000' GIT_COMMITTER_DATE='@0 +0000'
  tree=$(git write-tree) && inner=$(describe_inner '') &&
  { echo space; test -z "$inner" || printf '\\n%s\\n' "$inner"; } | git -c user.name=space -c user.email=space commit-tree "$tree" &&
  { test -z "$inner" || printf '%s\\n' "$inner"; echo; } &&
  { list_other_work 2>/dev/null; echo; } &&
  git ls-files --others --exclude-standard --directory --no-empty-directory -z; rm -f "$GIT_INDEX_FILE"`

type Found = {
  /** A line for each repository within. */
  inner: string[]
  /** A line for each branch, tag or stash with commits that neither the files laid out nor a remote have: its commit and its name. */
  otherWork: string[]
  /** What could not be kept. */
  leftOut: string[]
}

/** Keeps all files of the space as they are now in a commit of its own repository. */
export async function commitSpaceFiles({ engine, container, folder }: Place): Promise<Found & { commit: string }> {
  const { code, output, messages } = await engine.try(['exec', container, ...inFolder(folder, commitFiles)], { longest: longestLook })
  // What git has no room for is left out, and would seem unchanged.
  if (describeFailure(messages, '').code === 'disk_full')
    throw new SpaceError('disk_full', 'The disk of this space is full, so its changes cannot be read. Make room, then try again.')
  // The script itself ends well, whatever it finds.
  if (code) throw stoppedSpace()
  const [, commit, inner = '', otherWork = '', names = ''] =
    /^([0-9a-f]{40}|[0-9a-f]{64})\n((?:.+\n)*)\n((?:.+\n)*)\n([^]*)$/.exec(output) ?? []
  const linesOf = (text: string) => text.split('\n').filter(Boolean)
  if (commit) return { commit, inner: linesOf(inner), otherWork: linesOf(otherWork), leftOut: names.split('\0').filter(Boolean) }
  throw new SpaceError('patch_not_possible', 'The git repository in this space is damaged, so its changes cannot be read.')
}

/** The repositories within a space that are new, or no longer as they were when it was made. They never go into the project. */
export function listOthers({ inner, leftOut }: Omit<Found, 'otherWork'>, before: readonly string[]): string[] {
  const changed = inner.filter((line) => !before.includes(line)).map((line) => line.slice(line.indexOf(' ', line.indexOf(' ') + 1) + 1))
  return [...changed, ...leftOut]
}

/** As people call them. What has no name, as in a worktree beside, is called by its commit. */
export function nameOtherWork(lines: readonly string[]): string[] {
  const nameOf = (line: string) => line.slice(line.indexOf(' ') + 1).replace(/^refs\/(heads\/|tags\/|(?=stash$))/, '')
  return lines.map((line) => nameOf(line).replace(/^([0-9a-f]{8})[0-9a-f]{32,}$/, '$1'))
}

/** Whether something was committed there on the way to the files as they are now. */
export async function hasCommits({ engine, container, folder }: Place): Promise<boolean> {
  const { output } = await engine.try(
    ['exec', container, ...inFolder(folder, 'git rev-list -n 1 HEAD --not refs/morvalen/start --remotes')],
    { longest: longestLook },
  )
  return output.trim() !== ''
}

/** The objects of this commit that are newer than `start`. */
export function readSpacePack({ engine, container, folder }: Place, commit: string, start: string): Promise<Buffer> {
  const command = inFolder(folder, 'git pack-objects --revs --stdout -q')
  return engine.read(container, command, { input: `${commit}\n^${start}\n`, most: largestPack })
}

/** Files with conflicts that nobody has resolved. */
export async function listUnmerged({ engine, container, folder }: Place): Promise<string[]> {
  const { output } = await engine.try(['exec', container, ...inFolder(folder, 'git diff --name-only --diff-filter=U -z')], {
    longest: longestLook,
  })
  return output.split('\0').filter(Boolean)
}
