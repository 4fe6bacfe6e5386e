import { useEffect } from 'react'
import { z } from 'zod'
import { markSessionNotificationsViewed } from '../../sync/activity/session-notification-store'
import { setExternalSessionView } from '../../sync/activity/viewed-sessions'

/** What a mini-chat window tells the others: which session it shows, or no longer shows. */
const presenceMessage = z.object({
  type: z.literal('mini-chat-session-presence'),
  sessionId: z.string().min(1),
  directory: z.string().min(1),
  viewed: z.boolean().default(true),
})
const miniChatPresenceChannel = 'morvalen:mini-chat-presence'

/** What the user reads in a mini-chat window counts as read here. */
export function useMiniChatPresence(): void {
  useEffect(() => {
    if (typeof BroadcastChannel === 'undefined') return
    const channel = new BroadcastChannel(miniChatPresenceChannel)
    channel.onmessage = ({ data }) => {
      const message = presenceMessage.safeParse(data).data
      if (!message) return
      const { sessionId, directory, viewed } = message
      setExternalSessionView(directory, sessionId, viewed)
      if (viewed) markSessionNotificationsViewed(sessionId)
    }
    return () => channel.close()
  }, [])
}
