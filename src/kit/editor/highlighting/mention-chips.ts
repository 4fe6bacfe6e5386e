/*
 * Works out which mentions and attachment references in a prompt are shown as chips, and with what
 * label, title and icon. The finders give named ranges, which become chips, are filtered by the
 * caret and by whether a file would be sent, and are then sorted and cleared of overlaps. Labels
 * of files depend on the projects and worktrees in two stores, which are read at the moment of the
 * call, so a later change there shows only when the chips are built again.
 */
import { isAbsolutePath, isPathWithin, pathBaseName, relativePath } from '../../../lib/paths'
import { findProjectForDirectory } from '../../../sessions/projects/find-project'
import { projectName } from '../../../sessions/projects/project-records'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { getFileIconHref } from '../../../ui/icons/file-icon-ids'
import type { ComposerLanguageContext } from '../editor-types'
import { classifyAtMentions, findAttachmentReferences, findPrefixMentions, type NamedRange } from '../../../lib/prompt/mentions'

export type MentionChip = { start: number; end: number; label: string; title: string; iconHref: string }

/** In the order of the text, none over another. A mention that the caret is in, or just behind, stays text. */
export function buildMentionChips(text: string, context: ComposerLanguageContext, caret: number): MentionChip[] {
  if (!text || context.inputMode === 'shell') return []
  const { attachmentFilenames, pendingAttachmentFilenames = [], knownSkillNames, fileIconVariant: themeVariant = 'dark' } = context
  const chip = ({ start, end, name }: NamedRange, prefix: string, iconHref: string, label = name) => ({
    start,
    end,
    label,
    title: prefix + name,
    iconHref,
  })
  // A path that ends in a slash of either kind is taken for a folder.
  const iconOf = (path: string) => (/[/\\]$/.test(path) ? '#mv-folder-3' : getFileIconHref(path, { themeVariant }))

  // The path of another folder's file that was only pasted brings no file along, so it looks like none.
  const isSent = (path: string) =>
    !isAbsolutePath(path) ||
    isPathWithin(path, context.folder ?? '') ||
    context.confirmedMentions.has(path) ||
    attachmentFilenames.includes(pathBaseName(path))

  const references = findAttachmentReferences(text, [...attachmentFilenames, ...pendingAttachmentFilenames])
  // Here flatMap drops a mention by returning an empty list. The title keeps the full name, while
  // a file's label is shortened.
  const mentions = [
    ...classifyAtMentions(text, context).flatMap((mention) => {
      if (mention.kind === 'agent') return chip(mention, '@', '#mv-ai-agent')
      return isSent(mention.name) ? chip(mention, '@', iconOf(mention.name), shortPath(mention.name)) : []
    }),
    ...(knownSkillNames ? findPrefixMentions(text, '$', knownSkillNames) : []).map((skill) => chip(skill, '$', '#mv-book-open')),
    ...findPrefixMentions(text, '#', context.knownSnippetTriggers).map((snippet) => chip(snippet, '#', '#mv-chat-thread')),
  ]
  // Only mentions give way to the caret; attachment references skip that filter. The sort is
  // stable, so of two that start at the same place the reference comes first and is the one kept
  // below.
  const candidates = [
    ...references.map((reference) => chip(reference, '', iconOf(reference.name))),
    ...mentions.filter(({ start, end }) => caret <= start || caret > end),
  ].sort((one, other) => one.start - other.start)

  const chips: MentionChip[] = []
  // A chip that starts before the last kept one ends is left out, while one that starts right at
  // that end stays.
  for (const candidate of candidates) if (candidate.start >= (chips.at(-1)?.end ?? 0)) chips.push(candidate)
  return chips
}

/** The name with its folder: enough to tell one index.ts from another. A file outside of the message's folder has the whole path. */
export function shortPath(path: string): string {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const place = isAbsolutePath(path)
    ? findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, path)
    : null
  // Empty pieces from a leading, trailing or doubled separator are dropped, so 'src/jobs/' gives
  // 'src/jobs'.
  const segments = (place ? relativePath(path, place.scopeDirectory) : path).split(/[/\\]/).filter(Boolean)
  // A path without any segment, such as '/', stands for itself.
  const name = segments.slice(-2).join('/') || path
  if (!place) return name
  const owner = place.kind === 'project' ? projectName(place.project) : pathBaseName(place.scopeDirectory)
  // In a project labelled Lamp, 'kit/a.ts' becomes 'Lamp/kit/a.ts', and 'src/kit/a.ts' becomes
  // 'Lamp/…/kit/a.ts' as a folder is left out.
  return `${owner}/${segments.length > 2 ? '…/' : ''}${name}`
}
