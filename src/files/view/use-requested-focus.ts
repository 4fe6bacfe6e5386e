import { type RefObject, useEffect } from 'react'
import { normalizePath } from '../../lib/paths'
import { useUIStore } from '../../shell/ui-store'
import { takeFileFocus } from '../../kit/files/open-file-to-use'

/** Somebody has opened the file to use it. Where it is no text to be edited, what is there gets the focus, for the keys that scroll. */
export function useRequestedFocus(path: string, isShown: boolean, sectionRef: RefObject<HTMLElement | null>): void {
  const isWanted = useUIStore(({ pendingFileNavigation: place }) => normalizePath(place?.path) === path)
  useEffect(() => {
    if (!isWanted || !isShown) return
    useUIStore.getState().setPendingFileNavigation(null)
    takeFileFocus(sectionRef.current?.querySelector<HTMLElement>('[role="region"][tabindex="0"]') ?? sectionRef.current)
  }, [isWanted, isShown, sectionRef])
}
