import type { ChangedFile, GitStatus } from '../../contract/git'

/** "revert" takes back what isn't staged. */
export type MoveDirection = 'stage' | 'unstage' | 'revert'

/** The status as it will be once git has staged, unstaged or reverted these files. Applied to one that is so already, it changes nothing. */
export function moveFiles(status: GitStatus, paths: ReadonlySet<string>, direction: MoveDirection): GitStatus {
  const files = status.files.flatMap((file) => {
    const moved = paths.has(file.path) ? moveFile(file, direction) : file
    return moved.index === ' ' && moved.working_dir === ' ' ? [] : moved
  })
  return { ...status, files, isClean: files.length === 0 }
}

function moveFile(file: ChangedFile, direction: MoveDirection): ChangedFile {
  const { index, working_dir: working } = file
  // A folder with a history of its own is left alone.
  if (file.nested === 'repository') return file
  if (index === 'U') return direction === 'stage' ? { ...file, index: 'M', working_dir: ' ' } : file
  if (direction === 'revert') return { ...file, index: index === '?' ? ' ' : index, working_dir: ' ' }
  if (direction === 'stage') {
    if (working === ' ') return file
    if (index === '?') return { ...file, index: 'A', working_dir: ' ' }
    // A new file that is gone again was never there.
    const isUndone = index === 'A' && working === 'D'
    return { ...file, index: isUndone ? ' ' : index === ' ' ? working : index, working_dir: ' ' }
  }
  if (index === ' ' || index === '?') return file
  if (index === 'A') return { ...file, index: '?', working_dir: '?' }
  return { ...file, index: ' ', working_dir: working === ' ' ? index : working }
}
