/*
 * Turns plain text into a list of strings and chips for React to render. The ranges come from
 * `findPromptMentions`; the text between them is passed on untouched, and each range is drawn
 * according to its kind.
 */
import type { ReactNode } from 'react'
import { agentDocsHref } from '../../../markdown/links/mention-links'
import { FileIcon } from '../../../ui/icons/file-icon'
import { Icon } from '../../../ui/icons/icon'
import { findPromptMentions, type KnownMentions, type PromptMention } from './prompt-mentions'

/**
 * Sizes are in em, so a chip scales with the text around it.
 */
const chip =
  'inline-flex h-[1.3em] max-w-full items-center gap-[0.25em] rounded-sm border bg-muted px-[0.35em] ' +
  'align-middle text-[0.875em] leading-[1.3]'

/** A name within a text. Rendered markdown gives its own the same look. */
const mentionChipClasses = { chip, clickable: `${chip} cursor-pointer hover:border-border-strong` }

/** A plain text with its mentions as chips. A click on a skill is left to whoever is around it: see `data-skill-name`. */
export function renderPromptMentions(text: string, known: KnownMentions, key = 'mention'): ReactNode[] {
  // The slices below rely on these being in order and not overlapping. With mentions at 4–6 and
  // 10–12 the plain pieces are 0–4, 6–10 and whatever follows 12; without mentions the whole text
  // is the one piece.
  const mentions = findPromptMentions(text, known)
  const pieces = mentions.flatMap((mention, index) => [
    text.slice(mentions[index - 1]?.end ?? 0, mention.start),
    <Mention key={`${key}-${mention.start}`} mention={mention} written={text.slice(mention.start, mention.end)} />,
  ])
  return [...pieces, text.slice(mentions.at(-1)?.end ?? 0)]
}

/**
 * With no skills or agent given, a "$" or "@" word that names no attachment stays plain text.
 */
export function renderAttachmentReferences(text: string, names: readonly string[], key?: string): ReactNode[] {
  return renderPromptMentions(text, { attachments: names }, key)
}

/**
 * An agent keeps the words as they were written, while skills and attachments show their name.
 */
function Mention({ mention: { kind, name }, written }: { mention: PromptMention; written: string }) {
  if (kind === 'agent') {
    return (
      <a dir="ltr" href={agentDocsHref(name)} target="_blank" rel="noopener noreferrer" className="text-primary hover:underline">
        {written}
      </a>
    )
  }
  if (kind === 'skill') {
    return (
      <button type="button" dir="ltr" title={written} data-skill-name={name} className={mentionChipClasses.clickable}>
        <Icon name="book-open" className="size-[1em]" />
        {name}
      </button>
    )
  }
  return (
    <span dir="ltr" title={name} className={mentionChipClasses.chip}>
      <FileIcon filePath={name} className="size-[1em]" />
      <bdi className="truncate">{name}</bdi>
    </span>
  )
}
