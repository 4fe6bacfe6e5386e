import type { ComponentType } from 'react'
import { lateEntries } from '../../ui/late-entries'

export type StripProps = { sessionId: string; directory: string | null }

/** Thin rows above the message that is being written: what is to be said of a session now and then, and what can be done about it. */
export const sessionStrips = lateEntries<ComponentType<StripProps>>({ isInFirstPicture: true })
