import { foldSideConversation } from '../btw-panel-store'
import { type Handoff, useComposerInputStore } from './composer-input-store'
import type { ContentPlace } from './content-place'

/** Into the composer of the chat itself. A side conversation that lies over it is folded: from there it would go to another session. */
export function handToChat({ identity }: ContentPlace, handoff: Handoff): void {
  useComposerInputStore.getState().handOver(identity, handoff)
  if (identity.sessionId) foldSideConversation(identity.sessionId)
}
