/*
 * Turns the typed text of a prompt into the content of a queue item: the text with its snippets
 * put in, the agent, the skills, the notes and the mentioned files. `readTyped` asks OpenCode
 * first which agents, skills and commands the folder has, since the notation is read against their
 * names. Each mentioned file then passes `attach`, which consults `liesIn` unless the user picked
 * the file. Text written by an agent skips all of this.
 */
import type { AgentInfo, CommandInfo, SkillInfo } from '@opencode/client'
import { stat } from 'node:fs/promises'
import { relative } from 'node:path'
import type { QueueItem } from '../../src/contract/message-queue'
import { normalizePath, pathBaseName, toFileUrl } from '../../src/lib/paths'
import { isOfficeDocumentName } from '../../src/lib/prompt/attachment-types'
import { type MentionedFile, readPromptNotation, trimLineBreaks } from '../../src/lib/prompt/read-notation'
import { isSecretPath } from '../../src/lib/secret-files'
import { expandSnippetsOf } from '../config/snippets/snippets'
import { isSameOrBelow, resolveLinks } from '../files/paths'
import { readOpenCodeData } from '../opencode/ask-opencode'
import type { Services } from '../services'
import type { TypedPrompt } from './prompts'

/** What a window would make of these words in this folder. */
export async function readTyped(
  { openCode, log }: Pick<Services, 'openCode' | 'log'>,
  directory: string,
  { text: typed, isOfAgent, pickedPaths, notes = [], scheduledTask }: TypedPrompt,
): Promise<Omit<QueueItem, 'id' | 'createdAt' | 'sendConfig'>> {
  // `content` keeps the words as typed, while `text` may differ from it: an agent's "/tidy"
  // becomes " /tidy" there.
  const content = trimLineBreaks(typed)
  const context = notes.map((note) => ({ kind: 'instruction' as const, text: note }))
  // Only a slash at the very beginning makes a command.
  if (isOfAgent) return { content, text: content.replace(/^\//, ' /'), attachments: [], context, skills: [], scheduledTask }
  // If one of these fails, the whole reading fails, and the prompt never enters the queue.
  const [agents, skills, commands] = await Promise.all([
    readOpenCodeData<AgentInfo[]>(openCode, '/api/agent', directory),
    readOpenCodeData<SkillInfo[]>(openCode, '/api/skill', directory),
    readOpenCodeData<CommandInfo[]>(openCode, '/api/command', directory),
  ])
  // Read from the words as typed, not from the expanded text: an "@" or "/" that a snippet brings
  // along attaches nothing.
  const notation = readPromptNotation(content, {
    agents: agents.filter(({ hidden }) => !hidden).map(({ id, mode }) => ({ name: id, mode })),
    skills: skills.map(({ name }) => name),
    isCommand: (name) => commands.some((command) => command.name === name),
    folder: normalizePath(directory),
    pickedPaths,
  })
  // A prompt with "#care" left in it is better than none, so a failure here is only logged.
  const text = await expandSnippetsOf(directory, content).catch((error: unknown) => {
    log.warn('prompts', 'The snippets of a prompt could not be put in', error)
    return content
  })
  return {
    content,
    text,
    scheduledTask,
    agentMention: notation.agent,
    attachments: (await Promise.all(notation.files.map((file) => attach(file, directory)))).flatMap((attachment) => attachment ?? []),
    context,
    skills: notation.skills,
  }
}

/** Null for what isn't there, and for documents that models can't read: the agent has tools for these. */
async function attach({ path, isPicked }: MentionedFile, directory: string): Promise<QueueItem['attachments'][number] | null> {
  // A missing file is no error: its mention simply stays a part of the text.
  const isThere = await stat(path).then(
    () => true,
    () => false,
  )
  if (!isThere || isOfficeDocumentName(path) || !(isPicked || (await liesIn(directory, path)))) return null
  return {
    id: path,
    filename: pathBaseName(path),
    mimeType: 'text/plain',
    size: 0,
    url: toFileUrl(path),
    source: 'server',
    serverPath: path,
  }
}

/** A link in the repository must not give the model a file of another place, such as a key, under a harmless name. */
async function liesIn(directory: string, path: string): Promise<boolean> {
  // Both are resolved, because the folder itself may be a link. Compared with its unresolved path,
  // its own files would seem to lie elsewhere.
  const [place, root] = await Promise.all([resolveLinks(path), resolveLinks(directory)])
  // The target of a link is judged, not its name: a readme.md that leads to keys/a.md is checked
  // as keys/a.md.
  return isSameOrBelow(place, root) && !isSecretPath(normalizePath(relative(root, place)))
}
