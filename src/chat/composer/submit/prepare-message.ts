/*
 * Turns the composer's content into a message ready to send: text with its snippets expanded,
 * attachments, context entries and skill names. Mentions and skills are looked up in the text as
 * it was written, before snippets are expanded, so what a snippet brings in adds neither. The slow
 * steps run side by side, and a check that the server is still the same follows them. The
 * fingerprint made from the result lets a later try be recognised as the same message.
 */
import { getVisibleAgents } from '../../../config/config-reads'
import { useCommandsStore } from '../../../config/catalogues/commands-store'
import { selectSkillsForDirectory, useSkillsStore } from '../../../config/catalogues/skills-store'
import { useSnippetsStore } from '../../../config/catalogues/snippets-store'
import { splitSlashInput } from '../../../lib/slash-input'
import { assertRuntimeUnchanged } from '../../../runtime/opencode/client-core'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { isOnFile } from '../../../sessions/drafts/commented-files'
import { contextEntryFor } from '../../context/context-block'
import { contextPayloadFromDraft } from '../../context/context-drafts'
import { findPrefixMentions } from '../../../kit/editor/mentions'
import { parseAgentMention } from '../../../kit/pickers/agents/agent-mention'
import { fingerprintOfMessage } from '../../sending/failed-sends'
import { showUnattachedFile } from '../../sending/send-failure'
import { btwSyntheticTexts } from '../../side/side-texts'
import type { ComposerTarget } from '../composer-types'
import type { ComposerContent } from '../content/composer-content'
import { convertMentionedDocuments, dropMissingServerAttachments, findFileMentions } from './file-mentions'
import type { PreparedMessage } from './merge-queued'

/**
 * Only line breaks go, so the first line keeps its indentation: "\n\n  a\n" becomes "  a". The
 * lookbehind lets a match begin only at the first break of a run, which spares a long run in the
 * middle of the text from being tried again from each of its breaks.
 */
export const trimLineBreaks = (text: string) => text.replace(/^\n+/, '').replace(/(?<!\n)\n+$/, '')

/** Turns what the user wrote into what the agent gets. Rejects with `UnattachedFileError`, and after a change of server. */
export async function prepareMessage(content: ComposerContent, target: ComposerTarget): Promise<PreparedMessage> {
  // A shell command goes out as typed: an "@" or "$" in it belongs to the shell.
  if (content.inputMode === 'shell') return { text: content.text.trim(), attachments: [], context: [], skillNames: [] }
  const { directory, mentionDirectory, runtimeKey } = target
  const isSide = target.side?.isActive ?? false
  const agents = getVisibleAgents()
  const written = trimLineBreaks(content.text)
  // In a side question an agent's name stays in the text as plain words, and no files are looked
  // up either.
  const { sanitizedText: text, mention } = isSide ? { sanitizedText: written, mention: null } : parseAgentMention(written, agents)
  const skills = new Set(selectSkillsForDirectory(useSkillsStore.getState(), directory).map(({ name }) => name))
  const mentions = isSide ? [] : findFileMentions(text, mentionDirectory, content.mentions, agents.map(({ name }) => name))
  // Holds the attachment objects themselves, and keepExisting asks for them by identity. A copy
  // made on the way would no longer count as guessed.
  const guessed = new Set(mentions.flatMap(({ attachment, isConfirmed }) => (isConfirmed ? [] : attachment)))
  const given = [...content.attachments, ...content.syntheticParts.flatMap((part) => part.attachments ?? [])]
  // A file that is both attached and mentioned goes once, as the attachment. The two are the same
  // when their dataUrl is.
  const mentioned = mentions.map(({ attachment }) => attachment).filter(({ dataUrl }) => !given.some((file) => file.dataUrl === dataUrl))

  const [expanded, drafts, attachments] = await Promise.all([
    expandSnippets(text, directory),
    withLinesOnDisk(content.drafts, target.contextTarget.directory).then((found) => Promise.all(found.map(async (draft) => ({ ...draft, text: await expandSnippets(draft.text, directory) })))),
    keepExisting([...given, ...mentioned], guessed).then((files) => convertMentionedDocuments(files, mentionDirectory)),
  ])
  // Has to stand after the last await: the user may have changed servers while files and snippets
  // were being read, and the result would then belong to the wrong one.
  assertRuntimeUnchanged(runtimeKey)
  const notes = btwSyntheticTexts({ isBtwActive: isSide, isPromotedBtwSession: target.isPromotedSide })
  return {
    text: expanded,
    agentMention: mention?.name,
    attachments,
    context: [
      ...drafts.map((draft) => contextEntryFor(contextPayloadFromDraft(draft))),
      ...[...notes, ...content.syntheticParts.map((part) => part.text)].map((note) => ({ kind: 'synthetic' as const, text: note })),
    ],
    skillNames: [...new Set([...findPrefixMentions(text, '$', skills).map(({ name }) => name), ...listSlashSkill(text, directory, skills)])],
  }
}

/** "/name" at the beginning is a skill where no command has that name. */
function listSlashSkill(text: string, directory: string, skills: ReadonlySet<string>): string[] {
  const { name } = splitSlashInput(text) ?? {}
  return name && skills.has(name) && !useCommandsStore.getState().getCommandByName(name, directory) ? [name] : []
}

/**
 * Neither the agent mentioned nor the skill names take part, so messages that differ only in these
 * have the same fingerprint. The order of the context is passed on as it is.
 */
export function fingerprintOfPrepared({ text, attachments, context }: PreparedMessage): string {
  return fingerprintOfMessage(text, attachments.map(({ dataUrl }) => dataUrl), context)
}

async function withLinesOnDisk(drafts: ComposerContent['drafts'], directory: string) {
  // The module is fetched only when a draft is on a file. If it can't be loaded, the drafts go
  // with the lines they already hold; an error from the update itself still reaches the caller.
  if (!drafts.some(isOnFile)) return drafts
  const comments = await import('../../../review/comments/update-commented-lines').catch(() => null)
  return comments?.updateCommentedLines(drafts, directory) ?? drafts
}

async function expandSnippets(text: string, directory: string): Promise<string> {
  try {
    // The await is needed: without it a rejection would pass this try by and fail the whole
    // message.
    return await useSnippetsStore.getState().expandText(text, directory)
  } catch (error) {
    console.warn('[ChatInput] Failed to expand snippets, sending original text:', error)
    return text
  }
}

/** Names each file that is gone. `guessed`: those may never have been meant as files. */
export async function keepExisting(attachments: readonly AttachedFile[], guessed?: ReadonlySet<AttachedFile>): Promise<AttachedFile[]> {
  const { sendable, missing } = await dropMissingServerAttachments(attachments)
  for (const file of missing) if (!guessed?.has(file)) showUnattachedFile(file)
  return sendable
}
