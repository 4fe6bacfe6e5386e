import { create } from 'zustand'
import { isRecord } from '../../lib/is-record'
import { readJson, writeText } from '../../runtime/browser-storage'
import { type DraftIdentity, draftKey } from '../../sessions/drafts/composer-drafts'
import { type ParallelDraft, withoutStart } from './parallel-draft'

/** `isOn`: the composer is about these attempts. Else they wait until it is again. */
type Held = { draft: ParallelDraft; isOn: boolean }

export const storageKey = 'morvalen.parallelDrafts'

/** By composer. They belong to its draft, and outlive the page with it. */
export const useParallelDrafts = create<Readonly<Record<string, Held>>>()(() => readStored())

function readStored(): Record<string, Held> {
  const stored = readJson(storageKey, 'sessionStorage')
  return isRecord(stored) ? (stored as Record<string, Held>) : {}
}

useParallelDrafts.subscribe((held) => writeText(storageKey, JSON.stringify(held), 'sessionStorage'))

/** Null while its messages go out as one session. */
export function getParallelDraft(identity: DraftIdentity): ParallelDraft | null {
  const held = useParallelDrafts.getState()[draftKey(identity)]
  return held?.isOn ? held.draft : null
}

export function useParallelDraft(identity: DraftIdentity): ParallelDraft | null {
  return useParallelDrafts((all) => {
    const held = all[draftKey(identity)]
    return held?.isOn ? held.draft : null
  })
}

export function setParallelDraft(identity: DraftIdentity, draft: ParallelDraft): void {
  useParallelDrafts.setState({ [draftKey(identity)]: { draft, isOn: true } })
}

/** Comes back to the attempts that were left there, if any. */
export function enterParallelDraft(identity: DraftIdentity, create: () => ParallelDraft): void {
  const held = useParallelDrafts.getState()[draftKey(identity)]
  setParallelDraft(identity, held?.draft ?? create())
}

export function leaveParallelDraft(identity: DraftIdentity): void {
  const key = draftKey(identity)
  const held = useParallelDrafts.getState()[key]
  if (held) useParallelDrafts.setState({ [key]: { ...held, isOn: false } })
}

/** A message has gone out of this composer. */
export function forgetStart(identity: DraftIdentity): void {
  const key = draftKey(identity)
  const held = useParallelDrafts.getState()[key]
  if (held) useParallelDrafts.setState({ [key]: { ...held, draft: withoutStart(held.draft) } })
}

/** The draft has another address by now, such as that of another project. */
export function moveParallelDraft(from: DraftIdentity, to: DraftIdentity): void {
  const { [draftKey(from)]: moved, ...others } = useParallelDrafts.getState()
  if (moved) useParallelDrafts.setState({ ...others, [draftKey(to)]: moved }, true)
}
