/*
 * Gathers the slash commands of a folder and turns a call of one into the text for the agent.
 * Built-in commands come first, then those in configuration documents, then those in definition
 * files, and a later one replaces an earlier one of the same name. Everything is read again for
 * each call. Lists show only name and description, while the template, agent and model come out
 * through `expandCommand`.
 */
import { join } from 'node:path'
import type { CommandInfo, ModelRef } from '@opencode/client'
import type { z } from 'zod'
import type { AgentLocation, ExpandedCommand } from '../kernel'
import { commandSchema, configDirectories, readConfigDocuments } from './config-documents'
import { readDefinitions } from './definition-files'
import { parseModelReference } from './model-reference'

type Command = CommandInfo & { template: string; agent?: string; model?: ModelRef }

const builtIn: Command[] = [
  {
    name: 'init',
    description: "Write AGENTS.md, the project's instructions for agents",
    template: 'Look through this project and write an AGENTS.md with what an agent should know to work in it.\n\n$ARGUMENTS',
  },
  {
    name: 'review',
    description: 'Review the changes that are not committed',
    template: 'Review the changes in this project that are not committed yet.\n\n$ARGUMENTS',
  },
  {
    name: 'show',
    description: 'Play a script of the demonstration agent; without a name, list them',
    // Scripts write files, which not every agent may.
    agent: 'build',
    template: 'Show $ARGUMENTS',
  },
]

/** As others see them. */
export async function listCommands(location: AgentLocation): Promise<CommandInfo[]> {
  return (await readCommands(location)).map(({ name, description }) => ({ name, ...(description && { description }) }))
}

async function readCommands(location: AgentLocation): Promise<Command[]> {
  // A replaced command keeps its place in the list, because a Map keeps the position of a key that
  // is set again. It is replaced whole: a new `show` without `agent` no longer runs as `build`.
  const commands = new Map(builtIn.map((command) => [command.name, command]))
  for (const document of await readConfigDocuments(location)) {
    for (const [name, definition] of Object.entries(document.commands ?? {})) commands.set(name, describe(name, definition))
  }
  // The folders come lowest first, so the one nearest to the work wins. A file also wins over a
  // document, even over one in a lower folder.
  for (const folder of configDirectories(location)) {
    for (const { name, fields, text } of await readDefinitions(join(folder, 'commands'))) {
      // The text of the file is put in last and therefore wins over a `template` in its header. A
      // file that does not fit is passed over, and an earlier command of that name stays.
      const definition = commandSchema.safeParse({ ...fields, template: text })
      if (definition.success) commands.set(name, describe(name, definition.data))
    }
  }
  return [...commands.values()]
}

function describe(name: string, definition: z.output<typeof commandSchema>): Command {
  const model = parseModelReference(definition.model)
  return {
    name,
    template: definition.template,
    ...(definition.description ? { description: definition.description } : {}),
    ...(definition.agent ? { agent: definition.agent } : {}),
    ...(model ? { model } : {}),
  }
}

export async function expandCommand(location: AgentLocation, name: string, args: string): Promise<ExpandedCommand | null> {
  const command = (await readCommands(location)).find((candidate) => candidate.name === name)
  // Null tells the caller that there is no such command, which differs from a command with empty
  // text.
  if (!command) return null
  return {
    text: fillTemplate(command.template, args),
    ...(command.agent ? { agent: command.agent } : {}),
    ...(command.model ? { model: command.model } : {}),
  }
}

/** `$ARGUMENTS` stands for everything behind the command, `$1`, `$2` ... for its words; what names no place is added. */
export function fillTemplate(template: string, args: string): string {
  // A word in quotes may hold spaces, and its quotes are taken off: `'x y' z` gives "x y" and "z".
  const words = args.match(/"[^"]*"|'[^']*'|\S+/g)?.map((word) => word.replace(/^(["'])(.*)\1$/, '$2')) ?? []
  let isUsed = false
  // Up to two digits are taken together, so `$12` is the twelfth word and not the first with a 2
  // behind it; `$0` is left as it stands. Using a function keeps `$` signs in the arguments from
  // being read as replacement patterns.
  const text = template.replace(/\$(ARGUMENTS\b|[1-9]\d?)/g, (_, place: string) => {
    isUsed = true
    return place === 'ARGUMENTS' ? args : (words[Number(place) - 1] ?? '')
  })
  // With no place in the template, "No place" and "more" become two paragraphs; blank arguments
  // add nothing.
  return (isUsed || !args.trim() ? text : `${text}\n\n${args}`).trim()
}
