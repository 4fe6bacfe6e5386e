/*
 * Keeps the rest of the app informed whether a Linear workspace is connected. While one is, a flag
 * is set for the rail and the chat's attach choices include Linear. It draws nothing but must stay
 * mounted for both to follow.
 */
import { useEffect } from 'react'
import { useLinearWorkspaces } from '../../accounts/linear-workspaces'
import { enterAttachable, type Attachable } from '../../shell/chat/attachables'
import { useRailFacts } from '../../shell/context-panel/rail-facts-store'
import { openPicker } from '../picker/open-picker'

const attachIssue: Attachable = {
  id: 'linear',
  icon: 'linear',
  labelKey: 'linear.attach',
  choose: (target) => openPicker(target, 'linear'),
}

/** Offers issues of Linear for messages where somebody is signed in there. */
export function LinearOffer(): null {
  const hasWorkspace = useLinearWorkspaces().length > 0
  // Depending on the boolean and not on the list keeps a second workspace from entering the choice
  // again.
  useEffect(() => {
    useRailFacts.setState({ hasLinear: hasWorkspace })
    return hasWorkspace ? enterAttachable(attachIssue) : undefined
  }, [hasWorkspace])
  return null
}
