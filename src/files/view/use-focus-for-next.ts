import { type RefObject, useLayoutEffect } from 'react'
import { normalizePath } from '../../lib/paths'
import { askForFocus } from '../../shell/awaited-focus'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { isFileTab } from '../../shell/context-panel/context-panel-tabs'
import { useUIStore } from '../../shell/ui-store'
import { openLayers } from '../../ui/open-layers'
import { isTextEntryTarget } from '../../ui/text-entry'

/** Whoever closes the file that they write in goes on in the one that shows next, or in the tree: the message would get their next words. */
export function useFocusForNext(directory: string, path: string, sectionRef: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const section = sectionRef.current
    // It may be closed from a menu, and what becomes of unsaved text is asked first. Who has gone elsewhere since no longer writes here.
    let hasGoneToLayer = false
    const noteFocus = ({ target, relatedTarget }: FocusEvent) => {
      if (!isInLayer(target)) hasGoneToLayer = false
      else if (relatedTarget instanceof Node && section?.contains(relatedTarget)) hasGoneToLayer = isTextEntryTarget(relatedTarget)
    }
    document.addEventListener('focusin', noteFocus)
    return () => {
      document.removeEventListener('focusin', noteFocus)
      const { activeElement, body } = document
      const isLeft = activeElement === body || isInLayer(activeElement)
      const isWriting = section?.contains(activeElement) ? isTextEntryTarget(activeElement) : hasGoneToLayer && isLeft
      // It may also be another session that shows.
      if (isWriting && !isOpen(directory, path)) askForFocus('file')
    }
  }, [directory, path, sectionRef])
}

const isInLayer = (target: EventTarget | null) => target instanceof Element && target.closest(openLayers) !== null

function isOpen(directory: string, path: string): boolean {
  const tabs = useUIStore.getState().contextPanelByDirectory[contextPanelDirectoryKey(directory)]?.tabs ?? []
  return tabs.some((tab) => isFileTab(tab) && normalizePath(tab.targetPath) === path)
}
