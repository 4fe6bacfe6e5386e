/*
 * Passes a notification of the agent on to the notifier, tied to the session whose call is found
 * by its name and input.
 */
import { z } from 'zod'
import { defineTool } from './agent-tool'

export const notify = defineTool({
  name: 'notify',
  description:
    'Shows the user a notification, also when they look at something else. For what should not wait; the end of a turn is told anyway.',
  enabledBy: 'agentNotifyToolEnabled',
  input: z.object({ title: z.string().trim().min(1).max(200), body: z.string().max(2000).optional() }),
  async run({ title, body }, { services, findCall }) {
    // This may be null when no call matches in time. The notification still goes out then, without
    // a tag, session or directory.
    const call = await findCall()
    services.notifier.notify({
      kind: 'plugin',
      title,
      body,
      tag: call?.id,
      sessionId: call?.sessionID,
      directory: call?.directory,
      showWhenFocused: true,
    })
    return { ok: true }
  },
})
