import type { SyntheticPart } from '../../sessions/attachments/attached-file'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../sessions/session-ui-store'

/** `hidden` goes to the agent with the text, and doesn't show in the transcript. */
export type Handoff = { text: string; hidden: string[] }

const toParts = (hidden: string[]): SyntheticPart[] => hidden.map((text) => ({ text, synthetic: true }))

export function handToNewSession(directory: string, { text, hidden }: Handoff): void {
  openNewSessionDraft({
    directoryOverride: directory,
    preserveDirectoryOverride: true,
    initialPrompt: text,
    syntheticParts: toParts(hidden),
  })
}

/** Stands in the composer of the open session. The hidden parts wait while another session shows: they are none of its business. */
export function handToCurrentSession({ text, hidden }: Handoff): void {
  const { currentSessionId } = useSessionUiStore.getState()
  const parts = toParts(hidden)
  const input = useComposerInputStore.getState()
  input.setPendingInputText(text, 'append')
  input.setPendingSyntheticParts(parts)
  let isSetAside = false
  const stop = useSessionUiStore.subscribe((state) => {
    const isThere = state.currentSessionId === currentSessionId
    if (isThere !== isSetAside) return
    const pending = input.getPendingSyntheticParts()
    // The parts have gone out with the message, or something else has taken their place.
    if (isThere ? pending !== null : pending !== parts) return stop()
    input.setPendingSyntheticParts(isThere ? parts : null)
    isSetAside = !isThere
  })
}
