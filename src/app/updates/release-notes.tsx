/*
 * Shows changelog text as version sections in a scrollable region, or as one piece of markdown
 * when no version heading is found. Clicks are caught on the way down, so web and mail links go to
 * the external opener before handlers inside the content see them.
 */
import type { MouseEvent } from 'react'
import { compareVersions } from '../../contract/updates'
import { useI18n } from '../../i18n/i18n-provider'
import { MarkdownContent } from '../../markdown/markdown-content'
import { StatusBadge } from '../../ui/badges'
import { openExternalLink } from '../../ui/external-link'
import { parseChangelogSections } from './changelog'

/** The newest version first. */
export function ReleaseNotes({ notes }: { notes: string }) {
  const { t, locale } = useI18n()
  const sections = parseChangelogSections(notes).sort((one, other) => compareVersions(other.version, one.version))
  const dateLabel = (date: string) => {
    // A date can fit the heading's pattern and still not exist, such as month 13; it is then shown
    // as written. A bare date parses as midnight UTC, so formatting in a zone west of it would
    // show the day before.
    return Number.isNaN(Date.parse(date)) ? date : new Date(date).toLocaleDateString(locale, { dateStyle: 'medium', timeZone: 'UTC' })
  }
  const markdown = (content: string) => <MarkdownContent content={content} variant="tool" enableFileReferences={false} />
  return (
    <div
      role="region"
      aria-label={t('updateDialog.notes')}
      tabIndex={0}
      className="flex max-h-100 min-h-0 flex-col gap-4 overflow-y-auto rounded-lg border p-3"
      onClickCapture={openLinkOutside}
    >
      {sections.length === 0 && markdown(notes)}
      {sections.map(({ version, date, start, raw }) => (
        <section key={start}>
          <h3 className="mb-1.5 flex items-center gap-2">
            <StatusBadge>v{version}</StatusBadge>
            <span className="text-meta text-muted-foreground">{dateLabel(date)}</span>
          </h3>
          {markdown(raw.replace(/^.*\n?/, '').trim() || notes)}
        </section>
      ))}
    </div>
  )
}

function openLinkOutside(event: MouseEvent): void {
  // The click may land on an element inside the link, so the search goes up from the target.
  const link = event.target instanceof Element ? event.target.closest<HTMLAnchorElement>('a[href]') : null
  // Links into other apps stay with the renderer, which asks first.
  if (!link || !/^(https?|mailto):$/.test(link.protocol)) return
  event.preventDefault()
  event.stopPropagation()
  void openExternalLink(link.href)
}
