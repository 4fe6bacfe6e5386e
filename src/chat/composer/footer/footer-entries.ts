import type { ComponentType } from 'react'
import { create } from 'zustand'
import type { Composer } from '../composer-types'

/** Buttons of other rooms, before the one that sends. What a button does can come later: its place is kept from the first picture on. */
export const useFooterEntries = create<readonly ComponentType<{ composer: Composer }>[]>()(() => [])

export function registerFooterButton(Button: ComponentType<{ composer: Composer }>): void {
  useFooterEntries.setState((buttons) => [...buttons, Button], true)
}
