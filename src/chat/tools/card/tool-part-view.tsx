/*
 * Chooses the card for a tool call and draws it inside an error boundary, so an error thrown while
 * drawing is replaced by one line in place of the card. The view normalizes the tool's name,
 * chooses by that name and by the part itself, and gives the part object to the boundary as its
 * reset key. A failure therefore lasts until another part object arrives.
 */
import { Component, memo, type ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { isShellTool, isSubagentTool, normalizeToolName } from '../../../lib/tool-names'
import { getBackgroundShellId } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { ToolIcon } from '../tool-icon'
import { getToolDisplayInfo } from '../tool-registry'
import { BackgroundShellToolPart } from './background-shell-part'
import type { ToolPartViewProps } from './card-props'
import { SubagentToolPart } from './subagent-part'
import { ToolPartCard } from './tool-part-card'
import { isUserShellPart, UserShellToolPart } from './user-shell-part'

/** A tool call that can be opened. */
export const ToolPartView = memo(function ToolPartView(props: ToolPartViewProps) {
  const { t } = useI18n()
  const { part } = props
  const toolName = normalizeToolName(part.tool) || 'tool'
  const shellID = isShellTool(toolName) ? getBackgroundShellId(part) : undefined
  // A background shell id goes before this choice: a shell call that has one is drawn by
  // `BackgroundShellToolPart`, whatever `Card` is.
  const Card = isSubagentTool(toolName) ? SubagentToolPart : isUserShellPart(part) ? UserShellToolPart : ToolPartCard
  return (
    <ToolPartErrorBoundary toolName={toolName} errorLabel={t('chat.toolPart.error')} resetKey={part}>
      {shellID ? <BackgroundShellToolPart {...props} shellID={shellID} /> : <Card {...props} />}
    </ToolPartErrorBoundary>
  )
})

type BoundaryProps = { toolName: string; errorLabel: string; resetKey: unknown; children: ReactNode }
/**
 * The failure is an object and not a bare text, because an empty message still has to count as a
 * failure in `render`.
 */
type BoundaryState = { resetKey?: unknown; failure?: { message: string } }

/** Tools answer what they like. A call that can't be drawn costs one line, until its next version comes. */
class ToolPartErrorBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { resetKey: this.props.resetKey }

  /**
   * React merges this into the state, so `resetKey` survives and the check below keeps the failure
   * while the part is the same. A thrown value that is no Error gives an empty message, which
   * leaves just the icon and the name.
   */
  static getDerivedStateFromError(error: unknown): BoundaryState {
    return { failure: { message: error instanceof Error ? error.message : '' } }
  }

  static getDerivedStateFromProps({ resetKey }: BoundaryProps, state: BoundaryState): BoundaryState | null {
    // Compared by identity. The new key is stored along with the clearing, or each later render
    // would clear again, and `failure` is named because a merge would keep a key left out.
    return resetKey === state.resetKey ? null : { resetKey, failure: undefined }
  }

  override render() {
    const { toolName, errorLabel, children } = this.props
    if (!this.state.failure) return children
    const { message } = this.state.failure
    return (
      <div className="flex h-7 items-center gap-2 text-ui">
        <ToolIcon tool={toolName} className="text-error" />
        <span className="shrink-0 font-medium text-error">{getToolDisplayInfo(toolName).displayName}</span>
        {message && (
          <span title={message} className="truncate text-muted-foreground">
            {errorLabel}: <bdi>{message}</bdi>
          </span>
        )}
      </div>
    )
  }
}
