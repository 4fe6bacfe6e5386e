import type { TaskDraft } from '../../contract/scheduled-tasks'

// A task that two windows edit at the same time: each part is as the one has it who changed it.

type Part = { read(draft: TaskDraft): unknown; take(draft: TaskDraft, from: TaskDraft): TaskDraft }

const fieldPart = (name: 'name' | 'targetSessionId' | 'enabled' | 'schedule'): Part => {
  return { read: (draft) => draft[name], take: (draft, from) => ({ ...draft, [name]: from[name] }) }
}

const executionPart = (...names: (keyof TaskDraft['execution'])[]): Part => ({
  read: ({ execution }) => names.map((name) => execution[name]),
  take: (draft, { execution }) => {
    return { ...draft, execution: { ...draft.execution, ...Object.fromEntries(names.map((name) => [name, execution[name]])) } }
  },
})

const parts: readonly Part[] = [
  fieldPart('name'),
  fieldPart('targetSessionId'),
  fieldPart('enabled'),
  fieldPart('schedule'),
  executionPart('prompt'),
  executionPart('useDefaults', 'providerID', 'modelID', 'variant', 'agent'),
  executionPart('permissionAutoAccept'),
  executionPart('goalEnabled', 'goalTokenBudget'),
]

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** `base`: what both have begun with. `isClash`: both have changed the same part, and mine is in the draft. */
export function joinDrafts(base: TaskDraft, mine: TaskDraft, theirs: TaskDraft): { draft: TaskDraft; isClash: boolean } {
  let draft = mine
  let isClash = false
  for (const { read, take } of parts) {
    const [before, own, other] = [read(base), read(mine), read(theirs)]
    if (isSame(own, before)) draft = take(draft, theirs)
    else isClash ||= !isSame(other, before) && !isSame(other, own)
  }
  return { draft, isClash }
}
