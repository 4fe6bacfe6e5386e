import type { Values } from '../editing/differences'
import { editDocument, readDocuments } from '../editing/documents'
import type { ConfigPlace } from '../places'
import { commandKind, editDefinition, listDefinitions } from './definitions'

// Where the configuration names an agent that it defines elsewhere. OpenCode takes no name that stands for none.

async function changeDefaultAgent(places: readonly ConfigPlace[], name: string, next: string | undefined): Promise<void> {
  for (const { path, config } of await readDocuments(places)) {
    if (config.default_agent === name) await editDocument(path, (present): Values => ({ ...present, default_agent: next }))
  }
}

export async function renameAgentMentions(places: readonly ConfigPlace[], name: string, newName: string): Promise<void> {
  await changeDefaultAgent(places, name, newName)
  for (const command of await listDefinitions(commandKind, places)) {
    if (command.fields.agent === name) await editDefinition(commandKind, command, { agent: newName })
  }
}

/** For an agent that is no longer there: OpenCode then begins with its own choice. */
export async function forgetDefaultAgent(places: readonly ConfigPlace[], name: string): Promise<void> {
  await changeDefaultAgent(places, name, undefined)
}
