// What the agent is told beside the user's words.

export const sideConversationNote =
  'This is a side conversation. What came before it belongs to the main session and is here for ' +
  'reference only: do not go on with that work, its plans or its to-do lists. Answer the question that follows, briefly. ' +
  'Change no files unless the question asks for it.'

/**
 * The note of the first question stays among the session's messages, so a promoted session has to
 * be told that its limits are lifted.
 */
const promotedNote =
  'This session began as a side conversation and is an ordinary session now. The limits that were named for the ' +
  'side conversation no longer hold.'

export function btwSyntheticTexts({
  isBtwActive,
  isPromotedBtwSession,
}: {
  isBtwActive: boolean
  isPromotedBtwSession: boolean
}): string[] {
  // An active side conversation wins when both flags are set; with neither the list is empty.
  if (isBtwActive) return [sideConversationNote]
  return isPromotedBtwSession ? [promotedNote] : []
}
