/*
 * Turns the composer's content into a message that is ready to send. The notation in the text is
 * read first and yields agent, skills and mentioned files; then snippets, commented lines and
 * attachments are worked out side by side, and the parts are put together once the server is known
 * to be the same. Guessed files, which the user typed without picking them, are tracked by object
 * identity through these steps, so a step that copies attachments must come after the last lookup.
 */
import { goalInstruction } from '../../contract/session-goals'
import { longestObjective } from '../../contract/sessions'
import { getVisibleAgents } from '../../config/config-reads'
import { useCommandsStore } from '../../config/catalogues/commands-store'
import { selectSkillsForDirectory, useSkillsStore } from '../../config/catalogues/skills-store'
import { useSnippetsStore } from '../../config/catalogues/snippets-store'
import { wrapSystemNote } from '../../lib/prompt/agent-notes'
import { isOfficeDocumentName } from '../../lib/prompt/attachment-types'
import { type PromptNotation, readPromptNotation, trimLineBreaks } from '../../lib/prompt/read-notation'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { isOnFile } from '../../sessions/drafts/commented-files'
import { contextEntryFor } from '../context/context-block'
import { contextPayloadFromDraft } from '../context/draft-payload'
import { withPictureLine } from '../context/page-picture'
import { fingerprintOfMessage } from './failed-sends'
import { showUnattachedFile } from './send-failure'
import { btwSyntheticTexts } from '../side/side-texts'
import type { ComposerTarget } from '../composer/composer-types'
import type { ComposerContent } from '../composer/content/composer-content'
import { bringMissing, convertMentionedDocuments, dropMissingServerAttachments, leadsAway, toMentionedAttachment } from './file-mentions'
import type { PreparedMessage } from './merge-queued'
import type { MessageGoal } from './send-types'

const nothingNamed: PromptNotation = { skills: [], files: [] }

/**
 * Turns what the user wrote into what the agent gets. Rejects with `UnattachedFileError`, and after a change of server. `chosenIn`: the
 * folder in which the user chose the files, if that is another one.
 */
export async function prepareMessage(content: ComposerContent, target: ComposerTarget, chosenIn?: string): Promise<PreparedMessage> {
  // A shell command goes out as text alone: notation, snippets, drafts and attachments play no
  // part.
  if (content.inputMode === 'shell') return { text: content.text.trim(), attachments: [], context: [] }
  const { directory, mentionDirectory, runtimeKey } = target
  const isSide = target.side?.isActive ?? false
  // Notation and goal are read from this text, before snippets are expanded, so a mention inside a
  // snippet attaches no file.
  const text = trimLineBreaks(content.text)
  const { agent, skills, files } = content.isVerbatim
    ? nothingNamed
    : readPromptNotation(text, {
        agents: getVisibleAgents(),
        skills: selectSkillsForDirectory(useSkillsStore.getState(), directory).map(({ name }) => name),
        isCommand: (name) => useCommandsStore.getState().getCommandByName(name, directory) !== undefined,
        folder: mentionDirectory,
        pickedPaths: content.mentions,
      })
  const given = [...content.attachments, ...content.syntheticParts.flatMap((part) => part.attachments ?? [])]
  const mentions = isSide ? [] : files.map(({ path, isPicked }) => ({ attachment: toMentionedAttachment(path), isPicked }))
  // Holds the very objects that go into `mentioned`. `bringMissing` passes guessed ones on
  // uncopied, which lets `keepExisting` recognise them.
  const guessed = new Set(mentions.flatMap(({ attachment, isPicked }) => (isPicked ? [] : attachment)))
  const mentioned = mentions.flatMap(({ attachment, isPicked }) => {
    const { dataUrl, filename } = attachment
    // A message that is sent once more still has the content of its documents. One from the user's own device is another.
    const isContent = (file: AttachedFile) =>
      !isPicked && isOfficeDocumentName(filename) && file.filename === filename && file.serverPath !== undefined
    // Leaves out a mention whose file is already given. The same URL is enough; a typed
    // `report.docx` also yields to a given `report.docx` that has a server path, as its converted
    // content carries another URL.
    return given.some((file) => file.dataUrl === dataUrl || isContent(file)) ? [] : attachment
  })

  const filenames = given.map(({ filename }) => filename)
  // Within the attachments the order counts: files are fetched from the other folder before the
  // missing ones are dropped, and documents are converted last, because reading one that is gone
  // would reject the whole message.
  const [expanded, drafts, attachments] = await Promise.all([
    content.isVerbatim ? text : expandSnippets(text, directory),
    withLinesOnDisk(content.drafts, target.contextTarget.directory).then((found) =>
      Promise.all(
        found.map(async (draft) => ({ ...withPictureLine(draft, filenames), text: await expandSnippets(draft.text, directory) })),
      ),
    ),
    bringMissing([...given, ...mentioned], guessed, mentionDirectory, chosenIn)
      .then((found) => keepExisting(found, guessed))
      .then((found) => convertMentionedDocuments(found, mentionDirectory)),
  ])
  // Stands after the last await, so nothing prepared across a change of server is returned.
  assertRuntimeUnchanged(runtimeKey)
  const notes = btwSyntheticTexts({ isBtwActive: isSide, isPromotedBtwSession: target.isPromotedSide })
  const goal = isSide ? undefined : readGoal(content, text)
  if (goal) notes.push(wrapSystemNote(goalInstruction(goal.tokenBudget)))
  return {
    text: expanded,
    agentMention: isSide ? undefined : agent,
    attachments,
    context: [
      ...drafts.map((draft) => contextEntryFor(contextPayloadFromDraft(draft), draft.code)),
      // Written anew each time: a message that is taken back for editing leaves them behind.
      ...notes.map((note) => ({ kind: 'instruction' as const, text: note })),
      ...content.syntheticParts.map((part) => ({ kind: 'synthetic' as const, text: part.text })),
    ],
    skills,
    ...(goal && { goal }),
  }
}

/**
 * An objective of its own takes precedence over the text, even an empty one, which then means no
 * goal. `isCut` is set just when the text served as objective and was too long: with a limit of
 * 10, a text of 12 characters keeps its first 10 and is marked, while an explicit objective is
 * shortened without the mark.
 */
export function readGoal({ goal }: Pick<ComposerContent, 'goal'>, text: string): MessageGoal | undefined {
  const whole = (goal?.objective ?? text).trim()
  const isCut = goal?.objective === undefined && whole.length > longestObjective
  return goal && whole ? { ...goal, objective: whole.slice(0, longestObjective), ...(isCut && { isCut }) } : undefined
}

/**
 * Goes by the URLs of the attachments and not their ids, since a mention gets a new id each time
 * it is prepared. Agent, skills and goal don't count.
 */
export function fingerprintOfPrepared({ text, attachments, context }: PreparedMessage): string {
  return fingerprintOfMessage(
    text,
    attachments.map(({ dataUrl }) => dataUrl),
    context,
  )
}

/**
 * The module is loaded when at least one draft is on a file. If it can't be loaded, the drafts go
 * out with the lines they hold.
 */
async function withLinesOnDisk(drafts: ComposerContent['drafts'], directory: string) {
  if (!drafts.some(isOnFile)) return drafts
  const comments = await import('../../review/comments/update-commented-lines').catch(() => null)
  return comments?.updateCommentedLines(drafts, directory) ?? drafts
}

/**
 * Never rejects: a failed expansion costs the snippets, not the message.
 */
async function expandSnippets(text: string, directory: string): Promise<string> {
  try {
    return await useSnippetsStore.getState().expandText(text, directory)
  } catch (error) {
    console.warn('[ChatInput] Failed to expand snippets, sending original text:', error)
    return text
  }
}

/** Names each file that is gone. `guessed`: those may never have been meant as files. */
export async function keepExisting(attachments: readonly AttachedFile[], guessed?: ReadonlySet<AttachedFile>): Promise<AttachedFile[]> {
  const { sendable, missing } = await dropMissingServerAttachments(attachments)
  // A guessed file that is missing is dropped without a word, as it may have been plain prose.
  for (const file of missing) if (!guessed?.has(file)) showUnattachedFile(file)
  // Files that were picked or attached skip the extra request. `Promise.all` keeps the order, so
  // each index still fits `sendable`.
  const isMeant = await Promise.all(sendable.map(async (file) => !guessed?.has(file) || !(await leadsAway(file))))
  return sendable.filter((_file, index) => isMeant[index])
}
