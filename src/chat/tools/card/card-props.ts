import type { ToolPart } from '../../../runtime/opencode/records'
import type { ShowToolPopup } from '../popup'

export type ToolPartViewProps = {
  part: ToolPart
  isExpanded: boolean
  onToggle(partId: string): void
  isMobile: boolean
  /** Also while the pointer is elsewhere. */
  alwaysShowActions?: boolean
  onShowPopup?: ShowToolPopup
  /** The part has just arrived. */
  animateTailText?: boolean
}

/** What is to be said of work that goes on after its call has answered. */
export type ToolPartHeader = {
  /** The title is the user's own words, which searches find. */
  isSearched?: true
  label?: 'background' | 'stopped'
  durationUnknown: boolean
  stop?: { onStop(): void; ariaLabel: string }
}

export type ToolPartCardProps = ToolPartViewProps & { header?: ToolPartHeader; subagentSessionId?: string }
