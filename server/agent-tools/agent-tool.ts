import type { z } from 'zod'
import type { SettingKey } from '../../src/contract/settings'
import type { ServicesWith } from '../services'

/** The call of a session that a request of the agent belongs to. */
export type SessionCall = { sessionID: string; id: string; directory?: string }

export type AgentToolContext = {
  services: ServicesWith<'knowledge'>
  /** In which the agent works, as far as OpenCode has told. */
  folder?: string
  /** Null for a call out of a script, which stands in no transcript by itself. */
  findCall(): Promise<SessionCall | null>
  /** Aborted when nobody waits for the answer any more. */
  signal: AbortSignal
}

/** An answer beside which the agent gets a picture to look at. As text it would fill the agent's memory. */
export class AnswerWithPicture {
  constructor(
    readonly answer: object,
    readonly picture: { data: string; mimeType: string },
  ) {}
}

export type AgentTool<Input = never> = {
  /** The agent knows it with "morvalen_" in front. */
  name: string
  /** All that the agent learns about it. */
  description: string
  enabledBy: Extract<SettingKey, `agent${string}ToolEnabled`>
  input: z.ZodType
  /** The agent reads the answer as JSON, or the message of the error. For pictures there is `AnswerWithPicture`. */
  run(input: Input, context: AgentToolContext): Promise<object>
}

export function defineTool<Schema extends z.ZodType>(tool: AgentTool<z.output<Schema>> & { input: Schema }): AgentTool {
  return tool
}
