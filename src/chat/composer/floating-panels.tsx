/*
 * Shows the agent's requests and, once a session exists, the side conversation, and decides which
 * of the two is hidden. Both get the same `givesWay` value, worked out once here.
 */
import { useGivesWay } from '../requests/gives-way'
import { RequestDock } from '../requests/request-dock'
import { useHasRequests } from '../requests/waiting-requests'
import { BtwPanel } from '../side/btw-panel'
import type { BtwPanelView } from '../side/use-btw-panel'
import type { ComposerTarget } from './composer-types'
import { leaveSideConversation } from '../side/side-question'

type FloatingPanelsProps = { target: ComposerTarget; sessionId: string | null; sidePanel: BtwPanelView }

/** What the agent asks, or the side conversation. */
export function FloatingPanels({ target, sessionId, sidePanel }: FloatingPanelsProps) {
  // Waiting requests hide the panel only while the side conversation is inactive. With `isSide`
  // true the dock is the hidden one, so the two are not both visible while requests wait.
  const hasRequests = useHasRequests(sessionId, target.directory)
  const isSide = target.side?.isActive ?? false
  const givesWay = useGivesWay(target)
  const leave = () => leaveSideConversation(target)
  return (
    <>
      <RequestDock sessionId={sessionId} directory={target.directory} hidden={isSide} givesWay={givesWay} />
      {sessionId && (
        <BtwPanel parentSessionId={sessionId} panel={sidePanel} hidden={hasRequests && !isSide} givesWay={givesWay} onExit={leave} />
      )}
    </>
  )
}
