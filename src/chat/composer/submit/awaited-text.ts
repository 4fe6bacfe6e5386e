import { create } from 'zustand'
import type { Composer, ComposerTarget } from '../composer-types'

/** Gets the composer that is on screen by then, or what it was when the user sent. */
export type HeldSend = (composer: Composer) => unknown

/** What is still on its way into a draft, such as words that are being written down. No half of the draft goes out before it. */
export type AwaitedText = {
  isFor(target: ComposerTarget): boolean
  /** `send` is to be called once the text is there. */
  hold(composer: Composer, send: HeldSend): void
}

const useAwaitedTexts = create<readonly AwaitedText[]>()(() => [])

/** Answers what ends the wait. */
export function awaitText(text: AwaitedText): () => void {
  useAwaitedTexts.setState((texts) => [...texts, text], true)
  return () => useAwaitedTexts.setState((texts) => texts.filter((other) => other !== text), true)
}

export function useIsTextAwaited(target: ComposerTarget): boolean {
  return useAwaitedTexts((texts) => texts.some((text) => text.isFor(target)))
}

/** Answers whether `send` has to wait. */
export function holdForText(composer: Composer, send: HeldSend): boolean {
  const awaited = useAwaitedTexts.getState().find((text) => text.isFor(composer.target))
  awaited?.hold(composer, send)
  return awaited !== undefined
}
