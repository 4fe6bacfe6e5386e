import { isPathWithin, relativePath, resolvePath } from '../../../lib/paths'
import { classifyAtMentions } from '../../../lib/prompt/mentions'
import { chatsProjectId, isInChatDirectory } from '../../../sessions/directories/chat-directories'
import { findProjectForDirectory } from '../../../sessions/projects/find-project'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { onContentMoved } from '../content/composer-content'
import { changeComposerText, getComposerText, writtenText } from '../content/composer-texts'

// Files are named by their path from the message's folder. In another project such a path leads to another file, or to none: whoever
// takes words there still means the file that they chose.

const placeOf = (folder: string) =>
  findProjectForDirectory(useProjectsStore.getState().projects, useSessionUiStore.getState().availableWorktreesByProject, folder)

const projectOf = (folder: string) => (folder === chatsProjectId || isInChatDirectory(folder) ? folder : placeOf(folder)?.project.path)

/** Worktrees may lie within one another. */
export const isInCheckout = (path: string, folder: string) =>
  isPathWithin(path, folder) && placeOf(path)?.scopeDirectory === placeOf(folder)?.scopeDirectory

/** In another checkout of the same project its own file is meant. */
function isElsewhere(from: string, to: string): boolean {
  const [left, reached] = [projectOf(from), projectOf(to)]
  return left !== undefined && reached !== undefined && left !== reached
}

type ChosenName = { start: number; end: number; name: string }

/** The files in the text that the user chose, under their names in `to`. */
export function findChosenFiles(text: string, chosen: ReadonlySet<string>, from: string, to: string): ChosenName[] {
  const found = classifyAtMentions(text, { knownAgentNames: new Set(), confirmedMentions: chosen }).filter(({ name }) => chosen.has(name))
  if (found.length === 0 || !isElsewhere(from, to)) return found
  return found.map(({ start, end, name }) => {
    const path = relativePath(resolvePath(from, name), to)
    return { start, end, name: name.endsWith('/') ? `${path}/` : path }
  })
}

export const renameFile = (text: string, { start, end, name }: ChosenName) => `${text.slice(0, start)}@${name}${text.slice(end)}`

// Before the words leave their message.
onContentMoved((from, to) => {
  const { identity } = from
  if (identity.sessionId !== null || to.identity.sessionId !== null || identity.directory === to.identity.directory) return
  const held = getComposerText(identity)
  const files = findChosenFiles(writtenText(held), held.mentions, identity.directory, to.identity.directory)
  if (files.length === 0) return
  changeComposerText(identity, { text: writtenText(held), recall: null, mentions: new Set(files.map(({ name }) => name)) })
  // One by one: what is hidden behind the words between them stays there.
  for (const file of files.toReversed()) changeComposerText(identity, { text: renameFile(getComposerText(identity).text, file) })
})
