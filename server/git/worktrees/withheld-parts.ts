import { createHash } from 'node:crypto'
import type { WithheldParts } from '../../../src/contract/git-worktrees'
import { askGit, runGit, tryGit } from '../run/run-git'

// A checkout can start programs by its mere files: OpenCode runs the plugins and servers that a folder names, git its hooks. Of a
// stranger's work these files are left out until the user has seen them. For git they are not missing, and no commit removes them.

const ofAgent = ['.opencode/', 'opencode.json', 'opencode.jsonc']

/** Hooks may lie among the files of the repository. Whoever only asks git is told of no hooks at all. */
async function findHookFolder(path: string): Promise<string[]> {
  const folder = (await tryGit(path, ['config', '--get', 'core.hooksPath'])).output.trim().replace(/^\.\//, '')
  const [first] = folder.split('/')
  return !first || first === '..' || /^(~|[a-z]:)/i.test(first) ? [] : [`/${first}/`]
}

/** Before the first file is there. */
export async function withholdParts(path: string): Promise<void> {
  const patterns = ['/*', ...[...ofAgent, ...(await findHookFolder(path))].map((pattern) => `!${pattern}`)]
  await runGit(path, ['sparse-checkout', 'set', '--no-cone', ...patterns])
}

/** Which of these files would be withheld here. On many disks small and capital letters are the same. */
export async function findWithheld(path: string, files: readonly string[]): Promise<string[]> {
  const hooks = (await findHookFolder(path)).map((folder) => folder.slice(1).toLowerCase())
  return files.filter((file) => {
    const name = file.toLowerCase()
    return (
      name.split('/').some((part) => ofAgent.includes(part) || ofAgent.includes(`${part}/`)) ||
      hooks.some((folder) => `${name}/`.startsWith(folder))
    )
  })
}

export async function listWithheld(path: string, command: string | null): Promise<WithheldParts> {
  // The lines of files that git doesn't write begin with an "S".
  const marked = (await askGit(path, ['ls-files', '-t', '-s', '-z'])).split('\0').filter((line) => line.startsWith('S '))
  const digest = createHash('sha256')
    .update([command, ...marked].join('\0'))
    .digest('base64url')
  return { command, digest, files: marked.map((line) => line.slice(line.indexOf('\t') + 1)) }
}

export async function bringWithheld(path: string): Promise<void> {
  await runGit(path, ['-c', 'core.hooksPath=/dev/null', 'sparse-checkout', 'disable'])
}
