/*
 * Serves the routes that read, create, change, rename and delete commands. Each handler works out
 * its target from the request and checks the name. Those that change something then go through
 * `write`, which looks up the present definitions, strongest first, and hands them to the
 * handler's own step. That step changes the files and returns the scope and path it wrote to, from
 * which `answerChange` makes the answer. Built-in commands have no file at first, so most steps
 * treat them apart.
 */
import type { CommandInfo } from '@opencode/client'
import type { Context } from 'hono'
import { type CommandConfig, commandConfig, type CommandConfigAnswer, commandPatch, newCommand } from '../../../src/contract/config'
import { fileCall } from '../../files/file-failures'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { Room } from '../../services'
import type { Values } from '../editing/differences'
import { readWellFormed } from '../editing/well-formed'
import { formatModel } from '../models/model-text'
import { checkName } from '../names'
import { type ConfigTarget, placeFor, readTarget, userPlace } from '../places'
import { refuseNameOfSkill } from '../skills/shared-names'
import { answerChange, type Written } from '../take-effect'
import { renameChosen } from './chosen-names'
import { builtInCommands } from './command-text'
import {
  addDefinition,
  commandKind as kind,
  type Definition,
  editDefinition,
  findDefinitions,
  findOriginal,
  removeDefinition,
  renameDefinition,
  toChanges,
} from './definitions'

export const commandsRoom: Room = ({ http }, services) => {
  const { openCode, workspace } = services
  const path = '/api/config/commands/:name'
  const readName = (context: Context) => checkName(context.req.param('name') ?? '')

  http.get(
    `${path}/config`,
    fileCall(async (context) => {
      const { places } = await readTarget(context.req.raw, workspace)
      // Only the first definition is shown, as it counts most: a file before an entry, the project
      // before the user.
      const [definition] = await findDefinitions(kind, places, readName(context))
      // A command without a definition is no error here: built-in ones and those of plugins have
      // none, and the form starts out empty.
      if (!definition) return answerJson({ config: {}, scope: null, path: null } satisfies CommandConfigAnswer)
      const { scope, path: file } = definition
      return answerJson({ config: readConfig(definition.fields), scope, path: file } satisfies CommandConfigAnswer)
    }),
  )

  http.post(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { scope = 'user', copyOf, ...config } = await readBody(context.req.raw, newCommand)
      return write(target, readName(context), async (name, [definition]) => {
        // A definition in either scope blocks the name, not only one in the scope that is to be
        // written.
        if (definition) throw nameTaken(name)
        await refuseNameOfSkill(openCode, target, name)
        const place = placeFor(target, scope)
        // The original is looked up in the folder it was copied from, which may belong to another
        // project.
        const [original] = copyOf ? await findOriginal(kind, workspace, copyOf) : []
        // The order matters: known fields are blanked first, then the form's values go over them.
        // If the original has a model and the form sends only a template, the copy gets no model,
        // but it keeps a field that no form knows.
        await addDefinition(kind, place, name, { ...(original && withoutKnownFields), ...toFields(config) }, original)
        return { scope, path: place.folder }
      })
    }),
  )

  http.patch(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const patch = await readBody(context.req.raw, commandPatch)
      // A rename is handled apart from changes of fields, so a request with `renameTo` never
      // reaches the editing below.
      if ('renameTo' in patch) return rename(target, readName(context), checkName(patch.renameTo.trim()))
      return write(target, readName(context), async (name, [definition]) => {
        if (definition) {
          // Only the strongest definition is edited. Its present fields are passed along so that a
          // "no" is written where the field had a value, and left out where it had none.
          await editDefinition(kind, definition, toFields(patch, definition.fields))
          return definition
        }
        if (!builtInCommands.has(name)) throw new HttpFailure(404, `No file defines the command "${name}".`, { code: 'gone' })
        // Nobody but OpenCode knows its own text, which the new file replaces.
        if (!patch.template) throw new HttpFailure(400, `Write what "${name}" is to tell the agent, too.`)
        // The new file hides the built-in description as well, so that is fetched and written into
        // it, unless the patch brings its own.
        const commands = await readOpenCodeData<CommandInfo[]>(openCode, '/api/command', target.directory)
        const place = userPlace()
        await addDefinition(
          kind,
          place,
          name,
          toFields({ description: commands.find((command) => command.name === name)?.description, ...patch }),
        )
        return { scope: 'user', path: place.folder }
      })
    }),
  )

  http.delete(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { scope: wanted } = context.req.query()
      return write(target, readName(context), async (name, definitions) => {
        // With a scope in the query, the definition from there is meant, otherwise the strongest.
        // Just one is removed, so a weaker one may then take its place.
        const definition = definitions.find(({ scope }) => !wanted || scope === wanted)
        if (definition) await removeDefinition(kind, definition)
        else if (!builtInCommands.has(name)) throw new HttpFailure(404, `The command "${name}" was not found.`, { code: 'gone' })
        // A built-in command without a file has nothing to remove; the answer then names the
        // user's own folder.
        const { scope } = definition ?? userPlace()
        return { scope, path: placeFor(target, scope).folder }
      })
    }),
  )

  function rename(target: ConfigTarget, oldName: string, newName: string): Promise<Response> {
    return write(target, oldName, async (name, definitions) => {
      const [first] = definitions
      // A user's version of a built-in command can't be renamed: without it the built-in one would
      // come back under the old name.
      if (!first || builtInCommands.has(name)) throw new HttpFailure(404, `No file defines the command "${name}".`, { code: 'gone' })
      const isTaken = builtInCommands.has(newName) || (await findDefinitions(kind, target.places, newName)).length > 0
      if (isTaken) throw nameTaken(newName)
      await refuseNameOfSkill(openCode, target, newName)
      // All definitions within reach are renamed. One left behind would keep the old name in use,
      // and `renameChosen` would then change no choices here.
      for (const definition of definitions) await renameDefinition(kind, definition, newName)
      // Comes after the files, because it looks for both names in the configuration as it is now.
      await renameChosen(services, { kind: 'command', name, newName }, first.scope)
      return { scope: first.scope, path: placeFor(target, first.scope).folder }
    })
  }

  type Change = (name: string, definitions: Definition[]) => Promise<Written>

  function write(target: ConfigTarget, name: string, change: Change): Promise<Response> {
    return answerChange(services, target, { event: 'command.updated' }, async () => {
      // The lookup happens within the step given to `answerChange`, so each change starts from
      // definitions read for it.
      return change(name, await findDefinitions(kind, target.places, name))
    })
  }
}

function nameTaken(name: string): HttpFailure {
  // The code and the name travel with the message, so a client can react without reading the text.
  return new HttpFailure(409, `There is a command "${name}" already.`, { code: 'name-taken', name })
}

// ---- the fields of a file

/** OpenCode takes "subagent" for "subtask", too. */
function readConfig({ template, description, agent, model, subtask, subagent = subtask }: Values): CommandConfig {
  // `subtask` fills in only where `subagent` is missing: a file with just `subtask: true` is shown
  // with `subagent` as true.
  return readWellFormed(commandConfig, { template, description, agent, model: formatModel(model), subagent })
}

/** A copy has what its form says, and of its original only what no form knows. */
const withoutKnownFields: Values = {
  template: undefined,
  description: undefined,
  agent: undefined,
  model: undefined,
  subtask: undefined,
  subagent: undefined,
}

function toFields({ subagent, ...config }: Values, present?: Values): Values {
  // Keeps the spelling that the definition already uses, as otherwise both keys could stand side
  // by side. With `subagent: true` present, sending false gives `subagent: false`; with neither
  // key present, false is dropped and nothing is written.
  const key = present?.subagent === undefined ? 'subtask' : 'subagent'
  return toChanges({ ...config, ...(subagent !== undefined && { [key]: subagent }) }, present)
}
