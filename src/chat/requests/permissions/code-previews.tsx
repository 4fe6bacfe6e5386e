/*
 * Draws code that a request would change or create, line by line with numbers, signs and syntax
 * colours. Both exported previews bring their input into the same sections of a title and lines,
 * and `Preview` draws them. It highlights the lines of all sections as one text, then finds the
 * markup of each line by its position in that text.
 */
import { useMemo } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../../lib/hidden-characters'
import { getLanguageForPath } from '../../../lib/languages'
import { mergeClassNames } from '../../../ui/class-names'
import { type DiffLine, parseUnifiedDiffHunks } from '../../../kit/diffs/diff-hunks'
import { useHighlightedLines, useSyntaxColors } from '../../../kit/diffs/highlighted-line'

/**
 * The number is missing for the lines of a diff that couldn't be parsed.
 */
type Section = { title: string; lines: (Omit<DiffLine, 'lineNumber'> & { lineNumber?: number })[] }

export function PermissionDiffPreview({ diff, filePath }: { diff: string; filePath?: string }) {
  const { t } = useI18n()
  const hunks = useMemo(() => parseUnifiedDiffHunks(diff), [diff])
  // A given path wins over the name in the diff. Empty strings fall through too, down to a general
  // word.
  const nameOf = (file?: string) => filePath || file || t('chat.permissionCard.preview.file')
  // A change in a form that is not known here shows as it is written.
  const sections: Section[] =
    hunks.length === 0
      ? [{ title: nameOf(), lines: diff ? diff.split(/\r?\n/).map((content) => ({ type: 'context', content })) : [] }]
      : hunks.map(({ file, oldStart, lines }) => {
          return { title: t('chat.permissionCard.preview.line', { name: nameOf(file), line: oldStart || 1 }), lines }
        })
  // The first hunk's file decides the language for all sections when no path is given.
  return <Preview sections={sections} path={filePath || hunks[0]?.file} />
}

export function PermissionNewFilePreview({ content, filePath }: { content: string; filePath?: string }) {
  const { t } = useI18n()
  const name = filePath || t('chat.permissionCard.preview.newFile')
  // Empty content is still one line, and a line break at the end counts one more: `a` with a break
  // after it gives 2.
  const lines = content.split(/\r?\n/).map((line, index) => ({ type: 'context' as const, lineNumber: index + 1, content: line }))
  const title =
    lines.length === 1
      ? t('chat.permissionCard.preview.line', { name, line: 1 })
      : t('chat.permissionCard.preview.lines', { name, count: lines.length })
  return <Preview sections={[{ title, lines }]} path={filePath} />
}

/**
 * Signs stand in a column that can't be selected, as the line numbers do, so copying takes only
 * the code.
 */
const lineLooks = {
  added: { sign: '+', classes: 'bg-(--tools-edit-added-bg)' },
  removed: { sign: '-', classes: 'bg-(--tools-edit-removed-bg)' },
  context: { sign: '', classes: '' },
}

function Preview({ sections, path }: { sections: Section[]; path?: string }) {
  const colors = useSyntaxColors()
  // Hidden characters are revealed before highlighting, so that markup and plain text show the
  // same. Each content must be a single line, or all positions after it would shift.
  const texts = sections.flatMap(({ lines }) => lines.map(({ content }) => revealHiddenCharacters(content)))
  const markup = useHighlightedLines(texts.join('\n'), (path && getLanguageForPath(path)) || 'text')
  // Where each section begins in the joined text: sections of 3 and 2 lines give 0, 3, 5, so the
  // second section's first line is at position 3.
  const starts = sections.reduce((list, { lines }) => [...list, list.at(-1)! + lines.length], [0])
  return (
    <div dir="ltr" style={colors} className="overflow-hidden rounded-lg border bg-background font-mono text-code">
      {sections.map(({ title, lines }, sectionIndex) => (
        <div key={sectionIndex} className="not-first:border-t">
          <p className="border-b bg-muted px-2.5 py-1 text-meta wrap-anywhere">{revealHiddenCharacters(title)}</p>
          {lines.map(({ type, lineNumber }, index) => {
            const position = starts[sectionIndex]! + index
            // Without markup for a line its plain text shows. React accepts either inner HTML or
            // children on an element, never both.
            const html = markup?.[position]
            return (
              <div
                key={position}
                className={mergeClassNames('grid min-h-lh grid-cols-[3rem_1rem_minmax(0,1fr)] pe-2', lineLooks[type].classes)}
              >
                <span aria-hidden className="pe-2 text-end whitespace-nowrap text-muted-foreground select-none">
                  {lineNumber}
                </span>
                <span className="select-none">{lineLooks[type].sign}</span>
                <span
                  className="whitespace-pre-wrap"
                  {...(html ? { dangerouslySetInnerHTML: { __html: html } } : { children: texts[position] })}
                />
              </div>
            )
          })}
        </div>
      ))}
    </div>
  )
}
