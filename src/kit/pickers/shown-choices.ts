import { type RefObject, useLayoutEffect } from 'react'
import { findChatInput } from '../../sessions/chat-scope'
import type { ModelChoice } from './models/use-model-choice'

// Shortcuts change the agent, model and thinking that the controls of a composer show.

type ShownChoice = ModelChoice & { togglePicker(): boolean }

const choices = new WeakMap<Element, ShownChoice>()

export function useShownChoice(controls: RefObject<HTMLElement | null>, choice: ShownChoice): void {
  useLayoutEffect(() => {
    if (controls.current) choices.set(controls.current, choice)
  })
}

/** Of the composer in which the key was pressed, else of the main one. None that is out of sight, as behind another tab or page. */
export function findShownChoice({ target }: Event): ShownChoice | undefined {
  const findIn = (element: Element | undefined) => {
    const controls = element?.closest('section')?.querySelectorAll('[data-slot="model-controls"]') ?? []
    return [...controls].find((one) => !one.closest('[inert]'))
  }
  const controls = (target instanceof Element && findIn(target)) || findIn(findChatInput())
  return controls ? choices.get(controls) : undefined
}
