import { useEffectEvent, useLayoutEffect } from 'react'
import { isShortcutGuardActive } from '../../shell/shortcuts/shortcut-guard'
import { isTextEntryTarget } from '../../ui/text-entry'
import { selectionCommentKeyText } from './read-selection'

/** While text is selected: whoever begins to type is writing a comment on it, and Escape lets it go. */
export function useCommentKeys(onComment: (text: string) => void): void {
  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    const text = selectionCommentKeyText(event)
    if (!text) return
    event.preventDefault()
    onComment(text)
  })
  useLayoutEffect(() => {
    const listener = (event: KeyboardEvent) => takeKey(event)
    // Before it reaches the panel, which would close. What lies in front closes first.
    const letGo = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || isTextEntryTarget(event.target) || isShortcutGuardActive()) return
      event.preventDefault()
      getSelection()?.removeAllRanges()
    }
    document.addEventListener('keydown', listener)
    document.addEventListener('keydown', letGo, { capture: true })
    return () => {
      document.removeEventListener('keydown', listener)
      document.removeEventListener('keydown', letGo, { capture: true })
    }
  }, [])
}
