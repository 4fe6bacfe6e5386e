import type { ComponentType } from 'react'
import { create } from 'zustand'
import { draftKey } from '../../../sessions/drafts/composer-drafts'
import type { ContentPlace } from '../../../sessions/drafts/content-place'
import type { Composer } from '../composer-types'

/** Another way to send what is written for a new session, such as to several models at once. The mode chooses the models, too. */
export type SendMode = {
  /** What the send button does. */
  label: string
  /** What is missing for that beside these words; null: nothing. */
  describeGap(text: string): string | null
  /** The agents work apart from the folder of the draft. */
  makesWorktrees: boolean
  /** Above the text. */
  Bar: ComponentType<{ composer: Composer }>
  /** Takes the message out of the composer, or leaves it there and says why. */
  send(composer: Composer): void
}

/** By draft. */
const useSendModes = create<Readonly<Record<string, SendMode>>>()(() => ({}))

export function setSendModes(modes: Readonly<Record<string, SendMode>>): void {
  useSendModes.setState(modes, true)
}

export function getSendMode({ identity }: ContentPlace): SendMode | undefined {
  return useSendModes.getState()[draftKey(identity)]
}

export function useSendMode({ identity }: ContentPlace): SendMode | undefined {
  return useSendModes((modes) => modes[draftKey(identity)])
}
