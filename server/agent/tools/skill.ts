/*
 * Gives the agent the content of a skill, looked up before permission is asked, so that nobody is
 * asked about a missing one.
 */
import { ToolFailure, type Tool } from './tool'

export const skill: Tool<{ id: string }> = async ({ id }, call) => {
  const found = await call.run.kernel.catalog.skill(call.directory, id)
  if (!found) throw new ToolFailure(`There is no skill named ${id}.`, 'skill.missing')
  await call.allow({ action: 'skill', resources: [id], save: [id] })
  return { text: found.content, metadata: { name: found.name, path: found.path } }
}
