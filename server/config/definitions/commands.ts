import type { CommandInfo } from '@opencode-ai/client'
import type { Context } from 'hono'
import { type CommandConfig, commandConfig, type CommandConfigAnswer, commandPatch, newCommand } from '../../../src/contract/config'
import { fileCall } from '../../files/file-failures'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { OpenCodeLink, Room } from '../../services'
import type { Values } from '../editing/differences'
import { readWellFormed } from '../editing/well-formed'
import { formatModel } from '../models/model-text'
import { checkName } from '../names'
import { type ConfigTarget, placeFor, readTarget, userPlace } from '../places'
import { refuseNameOfSkill } from '../skills/shared-names'
import { answerChange, type Written } from '../take-effect'
import {
  addDefinition, commandKind as kind, type Definition, editDefinition, findDefinitions, removeDefinition, renameDefinition, toChanges,
} from './definitions'

/** These commands come with OpenCode. The user's own version replaces them, and deleting that brings them back. */
const builtInCommands = new Set(['init', 'review'])

export const commandsRoom: Room = ({ http }, services) => {
  const { openCode, workspace } = services
  const path = '/api/config/commands/:name'
  const readName = (context: Context) => checkName(context.req.param('name') ?? '')

  http.get(`${path}/config`, fileCall(async (context) => {
    const { places } = await readTarget(context.req.raw, workspace)
    const [definition] = await findDefinitions(kind, places, readName(context))
    if (!definition) return answerJson({ config: {}, scope: null, path: null } satisfies CommandConfigAnswer)
    const { scope, path: file } = definition
    return answerJson({ config: readConfig(definition.fields), scope, path: file } satisfies CommandConfigAnswer)
  }))

  http.post(path, fileCall(async (context) => {
    const target = await readTarget(context.req.raw, workspace)
    const { scope = 'user', copyOf, ...config } = await readBody(context.req.raw, newCommand)
    return write(target, readName(context), async (name, [definition]) => {
      if (definition) throw nameTaken(name)
      await refuseNameOfSkill(openCode, target, name)
      const place = placeFor(target, scope)
      const [original] = copyOf ? await findDefinitions(kind, target.places, copyOf) : []
      await addDefinition(kind, place, name, { ...(original && withoutKnownFields), ...toFields(config) }, original)
      return { scope, path: place.folder }
    })
  }))

  http.patch(path, fileCall(async (context) => {
    const target = await readTarget(context.req.raw, workspace)
    const patch = await readBody(context.req.raw, commandPatch)
    if ('renameTo' in patch) return rename(target, readName(context), checkName(patch.renameTo.trim()))
    return write(target, readName(context), async (name, [definition]) => {
      if (definition) {
        await editDefinition(kind, definition, toFields(patch, definition.fields))
        return definition
      }
      if (!builtInCommands.has(name)) throw new HttpFailure(404, `No file defines the command "${name}".`)
      const place = userPlace()
      await addDefinition(kind, place, name, toFields({ ...(await readBuiltIn(openCode, target, name)), ...patch }))
      return { scope: 'user', path: place.folder }
    })
  }))

  http.delete(path, fileCall(async (context) => {
    const target = await readTarget(context.req.raw, workspace)
    const { scope: wanted } = context.req.query()
    return write(target, readName(context), async (name, definitions) => {
      const definition = definitions.find(({ scope }) => !wanted || scope === wanted)
      if (definition) await removeDefinition(kind, definition)
      else if (!builtInCommands.has(name)) throw new HttpFailure(404, `The command "${name}" was not found.`)
      const { scope } = definition ?? userPlace()
      return { scope, path: placeFor(target, scope).folder }
    })
  }))

  function rename(target: ConfigTarget, oldName: string, newName: string): Promise<Response> {
    return write(target, oldName, async (name, definitions) => {
      const [first] = definitions
      if (!first || builtInCommands.has(name)) throw new HttpFailure(404, `No file defines the command "${name}".`)
      const isTaken = builtInCommands.has(newName) || (await findDefinitions(kind, target.places, newName)).length > 0
      if (isTaken) throw nameTaken(newName)
      await refuseNameOfSkill(openCode, target, newName)
      for (const definition of definitions) await renameDefinition(kind, definition, newName)
      return { scope: first.scope, path: placeFor(target, first.scope).folder }
    })
  }

  type Change = (name: string, definitions: Definition[]) => Promise<Written>

  function write(target: ConfigTarget, name: string, change: Change): Promise<Response> {
    return answerChange(services, target, { event: 'command.updated' }, async () => {
      return change(name, await findDefinitions(kind, target.places, name))
    })
  }
}

function nameTaken(name: string): HttpFailure {
  return new HttpFailure(409, `There is a command "${name}" already.`)
}

async function readBuiltIn(openCode: OpenCodeLink, { directory }: ConfigTarget, name: string): Promise<CommandConfig> {
  const commands = await readOpenCodeData<CommandInfo[]>(openCode, '/api/command', directory)
  const { template, description, agent, model, subtask } = commands.find((command) => command.name === name) ?? { template: '' }
  return { template, description, agent, model: model && formatModel({ ...model, model: model.id }), subagent: subtask }
}

// ---- the fields of a file

function readConfig({ template, description, agent, model, subtask }: Values): CommandConfig {
  return readWellFormed(commandConfig, { template, description, agent, model: formatModel(model), subagent: subtask })
}

/** A copy has what its form says, and of its original only what no form knows. */
const withoutKnownFields: Values = { template: undefined, description: undefined, agent: undefined, model: undefined, subtask: undefined }

function toFields({ subagent, ...config }: Values, present?: Values): Values {
  return toChanges({ ...config, ...(subagent !== undefined && { subtask: subagent }) }, present)
}
