/*
 * Gathers the scripts of the other modules into titled groups and serves them in two ways: as a
 * flat list, to find one by name, and as Markdown, to show what can be called. Both come from the
 * same table, so a script added to a group can be found and is listed.
 */
import { applicationScripts } from './application-tools'
import { askingScripts } from './asking'
import { awkwardScripts } from './awkward-outputs'
import { codeScripts } from './code-answers'
import { dayOfWork } from './day-of-work'
import { answerScripts } from './long-answers'
import { messageKindScripts } from './message-kinds'
import { toolScripts } from './more-tools'
import { commandScripts } from './running-commands'
import type { Script } from './script'
import { streamScript } from './stream'
import { subagentScripts } from './subagents'
import { troubleScripts } from './trouble'
import { fileScripts } from './working-with-files'

/**
 * The order here is the order of the printed list. It also decides which script is found if two
 * share a name: the earlier one.
 */
const groups: { title: string; scripts: Script[] }[] = [
  { title: 'Everything together', scripts: [dayOfWork] },
  { title: 'Files', scripts: fileScripts },
  { title: 'Commands', scripts: commandScripts },
  { title: 'Questions', scripts: askingScripts },
  { title: 'Subagents', scripts: subagentScripts },
  { title: 'Other tools', scripts: [...toolScripts, ...awkwardScripts] },
  { title: 'Tools of the application', scripts: applicationScripts },
  { title: 'Answers', scripts: [...answerScripts, ...codeScripts, ...messageKindScripts, streamScript] },
  { title: 'Trouble and long conversations', scripts: troubleScripts },
]

export const scripts = groups.flatMap((group) => group.scripts)

export function findScript(name: string): Script | undefined {
  // Only the name asked for is lowered, so `Stream` finds `stream`; the scripts' own names have to
  // be in lower case.
  return scripts.find((script) => script.name === name.toLowerCase())
}

export function listScripts(): string {
  return groups
    .map(({ title, scripts: entries }) => {
      // Parameters follow the name only where a script has them: `/show stream seconds=30
      // rate=200`, but plain `/show read`.
      const lines = entries.map(
        ({ name, title: about, parameters }) => `- \`/show ${name}${parameters ? ` ${parameters}` : ''}\`: ${about}`,
      )
      return `**${title}**\n\n${lines.join('\n')}`
    })
    .join('\n\n')
}
