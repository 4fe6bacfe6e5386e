import { type AgentOptions, openAgent, type RunningAgent } from './agent'
import { createCatalog } from './catalog/catalog'
import { playRun } from './runs/player'

/** Starts the demonstration agent in this process, on this machine only. */
export function startAgent(options: AgentOptions): Promise<RunningAgent> {
  return openAgent(options, { play: playRun, createCatalog })
}
