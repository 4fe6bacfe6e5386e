import type { WorktreeDiffStat, WorktreeSnapshot } from '../../contract/git-worktrees'

export type FusionAttempt = {
  label: string
  /** What it got, where there are several prompts. */
  prompt: string
  reply: string
  /** The attempt's chat had other prompts after that. */
  hasGoneOn?: boolean
  /** Missing where it has no worktree of its own. */
  code?: { snapshot: WorktreeSnapshot; stat: NonNullable<WorktreeDiffStat>; /** Missing where all of them are too long. */ diff?: string }
}

/** Code can only be joined where each attempt has its own, and one of them has changed something. */
export function isAboutCode(diffs: readonly (WorktreeDiffStat | undefined)[]): boolean {
  return diffs.every((diff) => diff) && diffs.some((diff) => diff && diff.files > 0)
}

/** What the judge reads before its prompt: the instructions, what was asked, and each attempt. */
export function writeFusionInputs(instructions: string, attempts: readonly FusionAttempt[]): string[] {
  const prompts = [...new Set(attempts.map(({ prompt }) => prompt))]
  const asked = prompts.map((prompt, index) => {
    const name = prompts.length > 1 ? `REQUEST ${index + 1}` : 'REQUEST'
    return `--- ${name} ---\n${prompt}\n--- END ${name} ---`
  })
  const isCode = attempts.some(({ code }) => code)
  const kind = isCode ? 'ATTEMPT' : 'RESULT'
  const results = attempts.map(({ label, prompt, reply, hasGoneOn, code }, index) =>
    [
      `--- ${kind} ${index + 1}: ${label} ---`,
      ...(prompts.length > 1 ? [`Answers request ${prompts.indexOf(prompt) + 1}`] : []),
      ...(code
        ? [
            `Snapshot commit: ${code.snapshot.commit}`,
            `Started from: ${code.snapshot.start}`,
            `Changes: ${code.stat.files} files, +${code.stat.insertions} −${code.stat.deletions}`,
          ]
        : []),
      ...(hasGoneOn ? ['This chat has gone on since. The answer is that to the request; its changes may hold more.'] : []),
      ...(isCode ? ['Final answer:'] : []),
      reply,
      ...(code?.diff ? ['Diff:', code.diff.trimEnd()] : []),
      `--- END ${kind} ${index + 1} ---`,
    ].join('\n'),
  )
  const task = isCode ? 'Now build the fused result in this worktree.' : 'Now write the final fused answer.'
  return [instructions, ...asked, ...results, `--- FUSION INPUTS END ---\n${task}`]
}
