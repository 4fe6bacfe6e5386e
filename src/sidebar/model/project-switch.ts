export type ProjectSwitchSelection = { kind: 'preserve-current' | 'open-draft' | 'none' } | { kind: 'select-session'; sessionId: string }

type ProjectSwitch = {
  activeProjectId: string
  currentSessionId: string | null
  /** Null: nobody knows yet where the session on screen belongs. */
  currentSessionOwnerProjectId: string | null
  /** The sessions of the active project, in the order in which they show. */
  projectSessionIds: readonly string[]
  /** The session that was last open in it. */
  rememberedSessionId: string | undefined
}

/** What the chat shows after another project became the active one. */
export function chooseProjectSwitchSelection(facts: ProjectSwitch): ProjectSwitchSelection {
  const { activeProjectId, currentSessionId, currentSessionOwnerProjectId: owner, projectSessionIds, rememberedSessionId } = facts
  const [first] = projectSessionIds
  if (currentSessionId && (owner === activeProjectId || (owner === null && first))) return { kind: 'preserve-current' }
  if (!first) return { kind: 'open-draft' }
  const sessionId = rememberedSessionId && projectSessionIds.includes(rememberedSessionId) ? rememberedSessionId : first
  return sessionId === currentSessionId ? { kind: 'none' } : { kind: 'select-session', sessionId }
}
