import { useState } from 'react'

const choices = new Map<string, boolean>()
const mostChoices = 1_000

/**
 * Whether the user has opened or closed something; null until they do. Rows come and go with scrolling and move when their turn
 * goes on, and are as the user left them when they return.
 */
export function useRememberedChoice(key: string): [isOpen: boolean | null, choose: (isOpen: boolean) => void] {
  const [choice, setChoice] = useState(choices.get(key) ?? null)
  const choose = (isOpen: boolean) => {
    choices.set(key, isOpen)
    if (choices.size > mostChoices) choices.delete(choices.keys().next().value!)
    setChoice(isOpen)
  }
  return [choice, choose]
}
