import { useEffect } from 'react'
import type { Composer } from '../../chat/composer/composer-types'
import { readText } from '../../runtime/browser-storage'
import { useUIStore } from '../../shell/ui-store'

const loadMode = () => import('./parallel-mode')

// An earlier page of this tab may have left attempts in a draft.
if (readText('morvalen.parallelDrafts', 'sessionStorage')) void loadMode()

/** Turns the composer of a new session to several attempts when somebody has asked for that. Draws nothing. */
export function ParallelEntry({ composer }: { composer: Composer }) {
  const request = useUIStore((state) => state.parallelComposerRequest)
  const isWanted = request !== null && composer.target.draftId !== null
  useEffect(() => {
    if (!isWanted) return
    useUIStore.getState().consumeParallelComposerRequest(request.id)
    void loadMode().then(({ enterParallelMode }) => enterParallelMode(composer, request.prompt))
  }, [isWanted, request, composer])
  return null
}
