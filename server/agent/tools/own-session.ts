/*
 * Lets the agent rename or move its session, look up models and hand over to another agent.
 * Changes to the session are made by emitting events on the run, and a folder or an agent is
 * checked first, so that no event names one that was not found.
 */
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { integrationsOf } from '../catalog/integrations'
import { readModels } from '../catalog/models'
import { placeOf } from '../projects/locations'
import { ToolFailure, type Tool } from './tool'

// What the agent can do about its own session.

export const renameSession: Tool<{ title: string }> = async ({ title }, { run }) => {
  run.emit('session.renamed', { title })
  return { text: JSON.stringify({ sessionID: run.sessionID, title }) }
}

export const moveSession: Tool<{ directory: string }> = async (input, { run, directory: here }) => {
  // A relative path starts from the current folder; an absolute one is taken as it is.
  const wanted = resolve(here, input.directory)
  const isFolder = (await stat(wanted).catch(() => null))?.isDirectory()
  if (!isFolder) throw new ToolFailure(`There is no folder named ${input.directory}.`, 'file.missing')
  const location = await run.kernel.locate(wanted)
  run.emit('session.moved', placeOf(location))
  return { text: JSON.stringify({ sessionID: run.sessionID, directory: location.directory }) }
}

export const searchModels: Tool<{ search: string }> = async ({ search }, { run: { kernel }, directory }) => {
  const { models } = await readModels(await kernel.locate(directory), await integrationsOf(kernel).connected())
  // Provider and name are joined by a blank, so one search text can span both. Case does not
  // count, and an empty search finds every model.
  const found = models.filter(({ providerID, name }) => `${providerID} ${name}`.toLowerCase().includes(search.toLowerCase()))
  return { text: JSON.stringify({ models: found.map(({ providerID, id, name, limit }) => ({ name, providerID, id, limit })) }) }
}

/**
 * The agent is fixed when the tool is made, so the model has nothing to fill in.
 */
export function switchToAgent(agent: string): Tool<Record<string, never>> {
  return async (_, { run, directory }) => {
    const agents = await run.kernel.catalog.agents(directory)
    if (!agents.some(({ id }) => id === agent)) throw new ToolFailure(`There is no agent named ${agent}.`, 'agent.missing')
    const previous = run.agent.id
    // Choosing the agent that is already at work emits nothing but gets the same answer.
    if (previous !== agent) run.emit('session.agent.selected', { agent, previous })
    return { text: `The ${agent} agent goes on from here.` }
  }
}

/** The input is the answer, in the shape that a program has asked for. */
export const structuredOutput: Tool<Record<string, unknown>> = async () => ({ text: 'The answer was recorded.' })
