/*
 * Joins the built-in sections with those registered in workStatusParts and hands them out in the
 * user's order, each with its label, view and visibility. Order and hidden ids come from the UI
 * store, so a change to either renders the callers of the hook again.
 */
import type { ComponentType } from 'react'
import type { TranslationKey } from '../../i18n/translate'
import { workStatusParts, type WorkStatusPart, type WorkStatusScope } from '../../shell/chat/work-status-parts'
import { useUIStore } from '../../shell/ui-store'
import { isExtensionSectionId, isWorkStatusSectionVisible, mergeWorkStatusSectionOrder } from '../../shell/work-status-sections'
import { McpSection } from './mcp-section'
import { PinnedSection } from './pinned-section'
import { ProjectSection } from './project-section'
import type { SectionProps } from './section-props'
import { SessionSection } from './session-section'
import { SubagentsSection } from './subagents-section'
import { TelemetrySection } from './telemetry-section'

/** The draft of a new session has no such section. */
function ofSession(labelKey: TranslationKey, View: ComponentType<SectionProps>): WorkStatusPart {
  return {
    labelKey,
    // An empty sessionId is returned as it is, and React draws nothing for an empty string. The
    // view is then never mounted, so its hooks can count on an id.
    View: ({ sessionId, directory }: WorkStatusScope) => sessionId && <View sessionId={sessionId} directory={directory} />,
  }
}

/**
 * The stored order and hidden list refer to these ids, so a renamed one no longer matches what the
 * user chose. The order of this array does not reach the merge below.
 */
const ownParts: readonly { id: string; part: WorkStatusPart }[] = [
  { id: 'session', part: ofSession('chat.workStatus.section.session', SessionSection) },
  { id: 'repository', part: { labelKey: 'chat.workStatus.section.project', View: ProjectSection } },
  { id: 'telemetry', part: ofSession('chat.workStatus.section.telemetry', TelemetrySection) },
  { id: 'subagents', part: ofSession('chat.workStatus.section.subagents', SubagentsSection) },
  { id: 'mcp', part: { labelKey: 'chat.workStatus.section.mcp', View: McpSection } },
  { id: 'pinned', part: ofSession('chat.workStatus.section.pinned', PinnedSection) },
]

/** In the user's order, also those that the user has hidden. */
export function useWorkStatusSections() {
  const order = useUIStore((state) => state.workStatusSectionOrder)
  const hidden = useUIStore((state) => state.workStatusHiddenSections)
  const parts = [...ownParts, ...workStatusParts.useEntries()]
  const ofExtensions = parts.map(({ id }) => id).filter(isExtensionSectionId)
  return mergeWorkStatusSectionOrder(order, ofExtensions).flatMap((id) => {
    // The first match wins, so a built-in part goes before a registered one with the same id.
    const found = parts.find((entry) => entry.id === id)
    // An id without a part gives an empty array, which flatMap drops.
    return found ? { id, ...found.part, isVisible: isWorkStatusSectionVisible(hidden, id) } : []
  })
}
