import { join } from 'node:path'
import { z } from 'zod'
import { type CommandStatus, commandStatus, type VariableNames, variablesChange } from '../../src/contract/environment-variables'
import { fileCall } from '../files/file-failures'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import type { Room } from '../services'
import { JsonFile } from '../storage/json-file'

const variables = z.record(z.string(), z.string())
const commands = z.record(z.string(), z.object({ command: z.string(), variables, status: commandStatus.nullable() }))
const fileSchema = z.object({ user: variables, projects: z.record(z.string(), variables), commands: commands.default({}) })

/** Many of them are secrets: their values go into the programs that this server starts, and into no answer and no log. */
export type VariableStore = {
  /** The variables of a project, by its path; null: those that every OpenCode starts with. */
  read(project: string | null): Readonly<Record<string, string>>
  /** Null takes a variable away. */
  change(project: string | null, change: Record<string, string | null>): Promise<void>
  /** What prints more variables for a project, and has printed. Null: nothing does. */
  readCommand(project: string): Readonly<VariablesCommand> | null
  changeCommand(project: string, update: (held: VariablesCommand | null) => VariablesCommand | null): Promise<void>
}

type VariablesCommand = { command: string; variables: Record<string, string>; status: CommandStatus | null }

/** The file is for its owner's eyes only. */
export async function openVariables(dataDirectory: string): Promise<VariableStore> {
  const file = await JsonFile.open(
    join(dataDirectory, 'environment-variables.json'),
    { user: {}, projects: {}, commands: {} },
    fileSchema.parse,
  )
  return {
    read: (project) => (project === null ? file.value.user : file.value.projects[project]) ?? {},
    change: (project, change) =>
      file.change((all) => {
        if (project === null) return { ...all, user: changeVariables(all.user, change) }
        return { ...all, projects: { ...all.projects, [project]: changeVariables(all.projects[project] ?? {}, change) } }
      }),
    readCommand: (project) => file.value.commands[project] ?? null,
    changeCommand: (project, update) =>
      file.change((all) => {
        const { [project]: held = null, ...others } = all.commands
        const next = update(held)
        return { ...all, commands: next ? { ...others, [project]: next } : others }
      }),
  }
}

function changeVariables(held: Record<string, string>, change: Record<string, string | null>): Record<string, string> {
  const entries = Object.entries({ ...held, ...change }).filter((entry): entry is [string, string] => entry[1] !== null)
  return Object.fromEntries(entries)
}

/** Names are all that is ever told. */
export const namesOf = (store: VariableStore, project: string | null) => Object.keys(store.read(project)).sort()

/** Variables of the user. OpenCode gets them when it starts. */
export const userVariablesRoom: Room = ({ http }, { variables: store, environment }) => {
  const path = '/api/config/environment'
  const answerNames = () => {
    const isForeign = environment.openCodeUrl !== null
    return answerJson({ names: namesOf(store, null), ...(isForeign && { isOpenCodeForeign: true }) } satisfies VariableNames)
  }
  http.get(path, answerNames)
  http.patch(
    path,
    fileCall(async ({ req }) => {
      await store.change(null, (await readBody(req.raw, variablesChange)).variables)
      return answerNames()
    }),
  )
}
