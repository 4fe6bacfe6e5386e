import { create } from 'zustand'
import type { Words } from '../../i18n/words'
import type { IconName } from '../../ui/icons/icon'

/** The chat whose next message takes along what is attached; "draft" stands for a session that is yet to be made. */
export type AttachTarget = { directory: string; sessionKey: string }

/** What can be attached to a message beside files. */
export type Attachable = {
  id: string
  icon: IconName
  /** A picture in its place. */
  iconSrc?: string
  labelKey: Words
  /** Lets the user choose. */
  choose(target: AttachTarget): void
}

export const useAttachables = create<readonly Attachable[]>()(() => [])

/** Answers how to take it out again, for what isn't there all the time. */
export function enterAttachable(attachable: Attachable): () => void {
  useAttachables.setState((entered) => [...entered.filter(({ id }) => id !== attachable.id), attachable], true)
  return () => useAttachables.setState((entered) => entered.filter((other) => other !== attachable), true)
}
