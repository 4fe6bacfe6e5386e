import { useEffect } from 'react'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import type { Composer } from './composer-types'
import { submitComposer } from './submit/submit-composer'

/** Sends what a press on a starter leaves for this composer, with what is written there. */
export function usePresetSubmit(composer: Composer, isActive: boolean): void {
  const presetText = useComposerInputStore((state) => (isActive ? state.pendingPresetSubmit : null))
  useEffect(() => {
    if (presetText && useComposerInputStore.getState().consumePendingPresetSubmit())
      void submitComposer(composer, { presetText, takesWords: true })
  }, [composer, presetText])
}
