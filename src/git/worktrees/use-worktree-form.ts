import { useEffect, useState } from 'react'
import type { ValidateWorktreeRequest, WorktreeProblem } from '../../contract/git-worktrees'
import { translateFailure } from '../../i18n/translate-failure'
import type { WorktreeWish } from '../../sessions/worktrees/awaited-worktree'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { normalizeBranchName } from '../branches/branch-name'
import { getWishToMend } from './wish-to-mend'
import type { WorktreeItem } from './worktree-items'
import { validateWorktreeCreate } from './worktrees-api'

export type WorktreeForm = {
  source: 'new' | 'existing' | 'item'
  /** What it is made for. Null until it is chosen. */
  item: WorktreeItem | null
  /** As it is typed. */
  newBranch: string
  existingBranch: string
  /** Null: where the main checkout is. */
  baseBranch: string | null
  /** Null until the user touches it. */
  folderName: string | null
}

const fieldOf = ({ code }: WorktreeProblem) => (code === 'worktree_exists' ? 'folder' : 'branch')

/** What is filled in for a new worktree, and what the server says of it meanwhile. */
export function useWorktreeForm(directory: string) {
  const [form, setForm] = useState(() => beginForm(getWishToMend()))
  const [checked, setChecked] = useState<{ request: string; problems: WorktreeProblem[] }>({ request: '', problems: [] })
  // A pull request brings its branch along.
  const pullWish = form.source === 'item' && form.item?.wish.pull ? form.item.wish : null
  const mode = form.source === 'existing' ? 'existing' : 'new'
  const branch = pullWish ? '' : mode === 'new' ? normalizeBranchName(form.newBranch) : form.existingBranch
  const folder = form.folderName === null || pullWish ? '' : normalizeBranchName(form.folderName)
  const request: ValidateWorktreeRequest = { mode, branchName: branch || undefined, worktreeName: folder || undefined }
  const text = JSON.stringify(request)
  const settled = useDebouncedValue(text, 200)

  useEffect(() => {
    const asked = JSON.parse(settled) as ValidateWorktreeRequest
    if (!asked.branchName && !asked.worktreeName) return undefined
    const leaving = new AbortController()
    // What can't be checked now is checked again when the worktree is made.
    validateWorktreeCreate(directory, asked, leaving.signal).then(
      (problems) => !leaving.signal.aborted && setChecked({ request: settled, problems }),
      () => {},
    )
    return () => leaving.abort()
  }, [directory, settled])

  const problems = checked.request === text ? checked.problems : []
  const problemOf = (field: 'branch' | 'folder') => {
    const found = problems.find((problem) => fieldOf(problem) === field)
    return found && (translateFailure(found.code, found) ?? found.message)
  }
  return {
    form,
    change: (fields: Partial<WorktreeForm>) => setForm((held) => ({ ...held, ...fields })),
    branch,
    /** Nothing more can be chosen about the branch. */
    hasOwnBranch: pullWish !== null,
    /** The folder's name unless the user gives it one. */
    folderAfterBranch: branch.replace(/^remotes\/[^/]+\//, '').replaceAll('/', '-'),
    problemOf,
    /** Answers whether nothing stands in the way. */
    async check(): Promise<boolean> {
      if (pullWish) return true
      const found = await validateWorktreeCreate(directory, request)
      setChecked({ request: text, problems: found })
      return found.length === 0
    },
    toWish: (): WorktreeWish =>
      pullWish ?? {
        mode,
        ...(mode === 'new' ? { branchName: branch, startRef: form.baseBranch ?? undefined } : { existingBranch: branch }),
        worktreeName: folder || undefined,
      },
  }
}

function beginForm(wish: WorktreeWish | null): WorktreeForm {
  const { mode = 'new', branchName = '', existingBranch = '', startRef = null, worktreeName = null } = wish ?? {}
  return { source: mode, item: null, newBranch: branchName, existingBranch, baseBranch: startRef, folderName: worktreeName }
}
