import { create } from 'zustand'
import type { Composer, ComposerTarget } from '../composer-types'

/** Gets the composer that is on screen by then, or what it was when the user sent. */
export type HeldSend = (composer: Composer) => unknown

/** What is still on its way into a draft, such as words that are being written down. No half of the draft goes out before it. */
export type AwaitedText = {
  isFor(target: ComposerTarget): boolean
  /** `send` is to be called once the text is there. False: what is written there has nothing to do with it. */
  hold(composer: Composer, send: HeldSend): boolean
  /** Of what the user has asked for, the last thing. */
  takeBack(): void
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
  return findAwaited(composer.target)?.hold(composer, send) ?? false
}

/** Answers whether there was something. */
export function takeBackAwaited(target: ComposerTarget): boolean {
  const awaited = findAwaited(target)
  awaited?.takeBack()
  return awaited !== undefined
}

function findAwaited(target: ComposerTarget): AwaitedText | undefined {
  return useAwaitedTexts.getState().find((text) => text.isFor(target))
}
