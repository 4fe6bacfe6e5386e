import type { CommandConfig } from '../../../contract/config'

/** What the page of a command shows and changes. */
export type CommandValues = { [Field in 'description' | 'agent' | 'model' | 'template']: string } & { subagent: boolean }

export function readCommandValues({ description, agent, model, template, subagent }: CommandConfig): CommandValues {
  return { description: description ?? '', agent: agent ?? '', model: model ?? '', template: template ?? '', subagent: subagent ?? false }
}

/** By which its unsaved changes are known. */
export const commandEditsOf = (directory: string | null, name: string) => ['command', directory, name]
