import { OpenCode, type OpenCodeClient } from '@opencode/client'

// Talks to the agent the way another device would: through the server, with OpenCode's published client.

export type Agent = {
  client: OpenCodeClient
  /** A session in the project, or in `directory`. Its model answers without pauses unless another one is named. */
  createSession(options?: { title?: string; directory?: string; model?: string }): Promise<string>
  prompt(sessionId: string, text: string): Promise<void>
  /** Plays a prepared run, such as "edit" or "stream seconds=5". */
  show(sessionId: string, script: string): Promise<void>
  /** Settles when the session has nothing more to do. */
  idle(sessionId: string): Promise<void>
}

export function connectAgent(address: string, project: string): Agent {
  const client = OpenCode.make({ baseUrl: address })
  return {
    client,
    async createSession({ title, directory = project, model = 'instant' } = {}) {
      const session = await client.session.create({ title, location: { directory }, model: { providerID: 'demonstration', id: model } })
      return session.id
    },
    prompt: async (sessionID, text) => void (await client.session.prompt({ sessionID, text })),
    show: async (sessionID, script) => void (await client.session.command({ sessionID, name: 'show', text: script })),
    idle: async (sessionID) => void (await client.session.wait({ sessionID })),
  }
}
