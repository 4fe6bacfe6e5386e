import type { Extension } from '@codemirror/state'
import { useEffect, useState } from 'react'
import { lateModule, useLateModule } from '../../../ui/late-module'

const vimKeys = lateModule(() => import('./vim-keys'), { isOnDemand: true })
const none: Extension = []

/** Fetches the vim keys for those who want them. Should that fail, the text can be edited without. */
export function useVimKeys(isWanted: boolean): { extension: Extension; isComing: boolean } {
  const module = useLateModule(vimKeys)
  const [isMissing, setMissing] = useState(false)
  useEffect(() => {
    if (isWanted) void vimKeys.load().then((loaded) => setMissing(!loaded))
  }, [isWanted])
  return { extension: (isWanted && module?.vimKeys) || none, isComing: isWanted && !module && !isMissing }
}
