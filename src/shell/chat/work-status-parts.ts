import type { ComponentType } from 'react'
import type { Words } from '../../i18n/words'
import { lateEntries } from '../../ui/late-entries'

/** What the panel beside the chat is about. */
export type WorkStatusScope = {
  /** Null for the draft of a new session. */
  sessionId: string | null
  /** The folder that the session works in. */
  directory: string
}

export type WorkStatusPart = { labelKey: Words; View: ComponentType<WorkStatusScope> }

/** Whole sections of the panel, by their names in work-status-sections.ts. */
export const workStatusParts = lateEntries<WorkStatusPart>()

/** Rows in the section about the session, below what the agent does. */
export const sessionStatusRows = lateEntries<ComponentType<WorkStatusScope>>()

/** Small tools beside the name of the project. */
export const projectTools = lateEntries<ComponentType<Pick<WorkStatusScope, 'directory'>>>()
