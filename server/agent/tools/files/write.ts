/*
 * Creates a file or replaces its whole text, as a plan with one change that `carryOut` completes.
 */
import type { Tool } from '../tool'
import { writableInProject } from './project-path'
import { carryOut, readText } from './write-files'

export const write: Tool<{ path: string; content: string }> = async (input, call) => {
  const place = await writableInProject(call.directory, input.path)
  return carryOut([{ place, before: await readText(place), after: input.content }], call)
}
