import type { ChangedFile } from '../../contract/git'

export type SubmoduleNote = {
  key:
    | 'diffView.note.conflict'
    | `diffView.submodule.${'added' | 'removed' | 'commitChanged' | 'commitUnchanged' | 'trackedChanges' | 'untrackedFiles'}`
  parameters?: Record<string, string>
}

/** Git says the kind of what changed only where its commit did. */
export function isSubmodulePatch(head: string, patch: string): boolean {
  if (/^index /m.test(head)) return /^(?:index \S+|(?:new|deleted) file mode) 160000$/m.test(head)
  return /^\+Subproject commit [0-9a-f]+-dirty$/m.test(patch)
}

/** Git writes the commits of a submodule as if they were lines of a file, and nothing of new files in it. */
export function describeSubmodule(patch: string, change?: Pick<ChangedFile, 'index'>): SubmoduleNote[] {
  // Of several commits git writes none as its lines, or all of them.
  if (change?.index === 'U') return [{ key: 'diffView.note.conflict' }]
  const find = (sign: string) => new RegExp(`^\\${sign}Subproject commit ([0-9a-f]+)(-dirty)?$`, 'm').exec(patch) ?? []
  const [, from] = find('-')
  const [, to, isChanged] = find('+')
  if (!from && !to) return [{ key: 'diffView.submodule.untrackedFiles' }]
  const short = (commit: string) => commit.slice(0, 7)
  const notes: SubmoduleNote[] = []
  if (!to) notes.push({ key: 'diffView.submodule.removed', parameters: { commit: short(from!) } })
  else if (!from) notes.push({ key: 'diffView.submodule.added', parameters: { commit: short(to) } })
  else if (from === to) notes.push({ key: 'diffView.submodule.commitUnchanged', parameters: { commit: short(to) } })
  else notes.push({ key: 'diffView.submodule.commitChanged', parameters: { from: short(from), to: short(to) } })
  return isChanged ? [...notes, { key: 'diffView.submodule.trackedChanges' }] : notes
}
