import { create } from 'zustand'

/** A message that there was no model to answer. Whoever connects a provider is offered to send it. */
export type RefusedMessage = {
  /** The composer it was written in. */
  target: object
  /** The message has neither been sent nor deleted since. */
  isWaiting(): boolean
  send(): void
  /** The composer has got another address, with the project that was chosen for it. */
  moveTo(target: object): void
}

export const useRefusedMessage = create<{ message: RefusedMessage | null }>()(() => ({ message: null }))
