/*
 * Renders what a tool did to files: the diffs in a scrollable surface, and the language server's
 * errors in a block of their own. Each section of changes is drawn as a rich or a plain diff,
 * depending on its render mode. The buttons that open a file or its diff are shared by two places:
 * the controls of the surface when there is one section, and the heading of each section when
 * there are several. One layout choice, kept by part id, applies to all rich diffs of the call.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { PlainDiffBlock } from '../../../markdown/code/plain-diff-block'
import { useUIStore } from '../../../shell/ui-store'
import { FileIcon } from '../../../ui/icons/file-icon'
import { DiffCountsText } from '../../../kit/diffs/diff-counts'
import { DiffLayoutToggle, useDiffLayout } from '../../../kit/diffs/diff-layout'
import { firstChangedLine, type ToolDiffSection } from '../../../kit/diffs/patch-text'
import { getToolDiffCounts } from '../../../kit/diffs/tool-changes'
import { ToolDiffBlock } from '../../../kit/diffs/tool-diff-block'
import { useFileOpener } from '../open-tool-file'
import { PathTitle } from '../../../ui/text/path-title'
import { SmallIconButton } from '../../../ui/small-icon-button'
import type { ToolLspErrors } from './lsp-errors'
import { ToolOutputSurface } from './output-surface'

/** One file needs no heading of its own: the card names it. */
export function FileChanges(props: { partId: string; sections: ToolDiffSection[]; maxHeightClass?: string }) {
  const { partId, sections, maxHeightClass } = props
  const { t } = useI18n()
  const [layout, setLayout] = useDiffLayout(partId)
  // On a phone two columns have no room, and the button would lie on the code for good.
  const canSplit = !useUIStore((state) => state.isMobile) && sections.some(({ renderMode }) => renderMode === 'diff')
  // Where splitting is not possible the stored choice is left alone, and the diffs below are
  // merely drawn as 'unified'.
  const toggle = canSplit && <DiffLayoutToggle mode={layout} onModeChange={setLayout} />
  // Decides where the controls go. With one section they belong to the surface; with several, each
  // heading has its own open buttons, and only the first one carries the layout toggle, since it
  // switches them all.
  const only = sections.length === 1 ? sections[0] : undefined
  return (
    <ToolOutputSurface
      label={t('chat.toolPart.changes')}
      maxHeightClass={maxHeightClass}
      controls={
        only && (
          <>
            <OpenButtons section={only} />
            {toggle}
          </>
        )
      }
    >
      {sections.map((section, index) => (
        <section key={section.id} className="not-first:border-t">
          {!only && <SectionHeading section={section}>{index === 0 && toggle}</SectionHeading>}
          {section.renderMode === 'diff' ? (
            <ToolDiffBlock diff={section.patch} diffViewMode={canSplit ? layout : 'unified'} filePath={section.filePath} />
          ) : (
            <PlainDiffBlock diff={section.patch} />
          )}
        </section>
      ))}
    </ToolOutputSurface>
  )
}

function SectionHeading({ section, children }: { section: ToolDiffSection; children: ReactNode }) {
  // Counted from this section's patch alone, not from the whole call. Without a result the heading
  // leaves the counts out.
  const counts = getToolDiffCounts({ patch: section.patch })
  return (
    <div className="sticky top-0 z-1 flex h-8 items-center gap-1.5 border-b bg-background ps-2 pe-1">
      <FileIcon filePath={section.title} className="size-3.5" />
      <PathTitle path={section.title} fill={false} />
      {counts && <DiffCountsText {...counts} />}
      <span className="ms-auto flex">
        <OpenButtons section={section} />
        {children}
      </span>
    </div>
  )
}

function OpenButtons({ section: { filePath, title, patch } }: { section: ToolDiffSection }) {
  const { t } = useI18n()
  const { openFile, openDiff } = useFileOpener()
  // A section without a file path is opened by its title, which then has to serve as the path.
  const path = filePath ?? title
  return (
    <>
      {openFile && (
        <SmallIconButton
          icon="file-edit"
          label={t('chat.toolPart.openFileAtFirstChange')}
          onPress={() => openFile(path, firstChangedLine(patch) ?? 1)}
        />
      )}
      {openDiff && (
        <SmallIconButton
          icon="git-pull-request"
          label={t('chat.toolPart.openFileDiff')}
          onPress={() => openDiff(path, { line: firstChangedLine(patch), patch })}
        />
      )}
    </>
  )
}

/**
 * Lists the diagnostics it is given, with line and character printed unchanged, so any offset must
 * be applied before they get here. `remaining` counts those left out by the caller: with 3 listed
 * and 5 remaining, a last line tells of 5 more, and at 0 that line is absent.
 */
export function LspErrorBlock({ displayPath, diagnostics, remaining }: ToolLspErrors) {
  const { t } = useI18n()
  return (
    <div className="bg-error-background px-3 py-2">
      <div className="flex items-center gap-2">
        <span className="font-medium text-error">{t('chat.toolPart.lspErrors')}</span>
        <PathTitle path={displayPath} fill={false} />
      </div>
      {diagnostics.map(({ line, character, message }, index) => (
        <p key={index} className="flex items-baseline gap-2">
          <span dir="ltr" className="shrink-0 font-mono text-meta text-error">
            [{line}:{character}]
          </span>
          <bdi className="min-w-0 whitespace-pre-wrap wrap-anywhere">{message}</bdi>
        </p>
      ))}
      {remaining > 0 && <p className="text-meta text-muted-foreground">{t('chat.toolPart.moreErrors', { count: remaining })}</p>}
    </div>
  )
}
