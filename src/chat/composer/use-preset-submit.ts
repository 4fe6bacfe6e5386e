import { useEffect } from 'react'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import type { Composer } from './composer-types'
import { getSendMode } from './submit/send-mode'
import { submitComposer } from './submit/submit-composer'

/** Sends what a press on a starter leaves for this composer. What is written for several models stays for them. */
export function usePresetSubmit(composer: Composer, isActive: boolean): void {
  const preset = useComposerInputStore((state) => (isActive ? state.pendingPresetSubmit : null))
  useEffect(() => {
    if (!preset || !useComposerInputStore.getState().consumePendingPresetSubmit()) return
    const takesWords = preset.takesWords && !getSendMode(composer.target)
    void submitComposer(composer, { ...preset, takesWords, isAlone: !takesWords })
  }, [composer, preset])
}
