import { useEffectEvent, useLayoutEffect } from 'react'
import { selectionCommentKeyText } from './read-selection'

/** While text is selected: whoever begins to type is writing a comment on it. */
export function useCommentKeys(onComment: (text: string) => void): void {
  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    const text = selectionCommentKeyText(event)
    if (!text) return
    event.preventDefault()
    onComment(text)
  })
  useLayoutEffect(() => {
    const listener = (event: KeyboardEvent) => takeKey(event)
    document.addEventListener('keydown', listener)
    return () => document.removeEventListener('keydown', listener)
  }, [])
}
