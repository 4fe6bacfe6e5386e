import type { ComponentType } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { isWorkStatusSectionVisible, mergeWorkStatusSectionOrder, workStatusSections } from '../../shell/work-status-sections'
import { LimitsSection } from '../../usage/limits/limits-section'
import { McpSection } from './mcp-section'
import { PinnedSection } from './pinned-section'
import { ProjectSection } from './project-section'
import type { SectionProps } from './section-props'
import { SessionSection } from './session-section'
import { SubagentsSection } from './subagents-section'
import { TelemetrySection } from './telemetry-section'

type PanelScope = Omit<SectionProps, 'sessionId'> & { sessionId: string | null }

/** The draft of a new session has no such section. */
function ofSession(View: ComponentType<SectionProps>) {
  return function SessionOnly({ sessionId, directory }: PanelScope) {
    return sessionId && <View sessionId={sessionId} directory={directory} />
  }
}

/** A section that is not in here is not offered either. */
const views = {
  session: ofSession(SessionSection),
  repository: ProjectSection,
  usage: LimitsSection,
  telemetry: ofSession(TelemetrySection),
  subagents: ofSession(SubagentsSection),
  mcp: McpSection,
  pinned: ofSession(PinnedSection),
} satisfies Partial<Record<(typeof workStatusSections)[number]['id'], ComponentType<PanelScope>>>

type OfferedSection = Extract<(typeof workStatusSections)[number], { id: keyof typeof views }>

const offered = workStatusSections
  .filter((section): section is OfferedSection => section.id in views)
  .map((section) => ({ ...section, View: views[section.id] }))

/** In the user's order, also those that the user has hidden. */
export function useWorkStatusSections() {
  const order = useUIStore((state) => state.workStatusSectionOrder)
  const hidden = useUIStore((state) => state.workStatusHiddenSections)
  return mergeWorkStatusSectionOrder(order, []).flatMap((id) => {
    const section = offered.find((candidate) => candidate.id === id)
    return section ? { ...section, isVisible: isWorkStatusSectionVisible(hidden, id) } : []
  })
}
