import { useState } from 'react'
import { z } from 'zod'
import { registerPageHideFlush } from '../../../runtime/storage'
import { readJson, writeText } from '../../../runtime/browser-storage'

// Whether the user has opened or closed something. Rows come and go with scrolling and sessions, move when their turn goes on,
// and are as the user left them when they return, also after a reload.

const storageKey = 'mv.chat.unfolded'
const mostChoices = 1_000
const storedChoices = z.array(z.tuple([z.string(), z.boolean()])).catch([])

let choices: Map<string, boolean> | undefined
let hasChanged = false

const readStored = () => storedChoices.parse(readJson(storageKey))
const heldChoices = () => (choices ??= new Map(readStored()))

registerPageHideFlush(() => {
  // Other windows may have stored theirs meanwhile.
  if (hasChanged) writeText(storageKey, JSON.stringify([...new Map([...readStored(), ...heldChoices()])].slice(-mostChoices)))
  hasChanged = false
})

/** Null until the user has chosen. */
export function recallChoice(key: string): boolean | null {
  return heldChoices().get(key) ?? null
}

export function rememberChoice(key: string, isOpen: boolean): void {
  heldChoices().delete(key)
  heldChoices().set(key, isOpen)
  hasChanged = true
}

export function useRememberedChoice(key: string): [isOpen: boolean | null, choose: (isOpen: boolean) => void] {
  const [choice, setChoice] = useState(() => recallChoice(key))
  const choose = (isOpen: boolean) => {
    rememberChoice(key, isOpen)
    setChoice(isOpen)
  }
  return [choice, choose]
}
