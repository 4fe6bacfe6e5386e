import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { openFileToUse } from '../../../kit/files/open-file-to-use'
import { pathBaseName } from '../../../lib/paths'
import { SimpleMarkdownRenderer } from '../../../markdown/markdown-renderer'
import { useThemeSystem } from '../../../theme/theme-system'
import { RenderGuard } from '../../../ui/render-guard'
import { useSoughtHeading } from './headings'
import { useLocalPreviewAssets } from './local-preview-assets'
import { useGrowingText } from './use-growing-text'
import { useSoughtLine } from './use-sought-line'
import { useSteadyReading } from './use-steady-reading'

/** In characters. Browsers become slow with longer documents. */
const longestPreview = 500 * 1024

/** In characters. Browsers pass over what is out of sight in one like this. */
const longDocument = 50_000

type MarkdownPreviewProps = {
  path: string
  directory: string
  text: string
  /** Where it is read first. */
  line?: number
}

/** A document as it reads, with the pictures that lie beside it. */
export function MarkdownPreview({ path, directory, text, line }: MarkdownPreviewProps) {
  const { t } = useI18n()
  const [container, setContainer] = useState<HTMLElement | null>(null)
  const { currentTheme } = useThemeSystem()
  const isCut = text.length > longestPreview
  const wholeText = isCut ? text.slice(0, longestPreview) : text
  const shownText = useGrowingText(wholeText)
  useSteadyReading(container, shownText)
  // What is shorter by now ends before it.
  const [soughtLine] = useState(() => line && Math.min(line, wholeText.split('\n').length))
  useSoughtLine(container, shownText, soughtLine)
  useSoughtHeading(container, path)
  useLocalPreviewAssets({
    container,
    filePath: path,
    workspaceRoot: directory,
    onOpenFile: (target, place) => openFileToUse(directory, target, place),
    colorScheme: currentTheme.metadata.variant === 'light' ? 'light' : 'dark',
  })
  return (
    // A region that scrolls needs the focus to be scrolled without a mouse.
    <div
      ref={setContainer}
      tabIndex={0}
      role="region"
      aria-label={pathBaseName(path)}
      className="min-h-0 grow overflow-auto px-6 py-5 -outline-offset-2"
    >
      <div className="mx-auto max-w-[46rem]" data-long-document={wholeText.length > longDocument ? '' : undefined}>
        {isCut && (
          <p className="mb-4 rounded-md border bg-muted px-3 py-2 text-ui">
            {t('filesView.warning.largeFilePreviewLimited', { sizeKb: Math.round(text.length / 1024) })}
          </p>
        )}
        <RenderGuard fallback={<p className="text-ui text-muted-foreground">{t('filesView.error.previewUnavailable')}</p>}>
          <SimpleMarkdownRenderer
            content={shownText}
            frontmatter="properties"
            enableFileReferences={false}
            allowRawHtml
            isGrowing={shownText.length < wholeText.length}
          />
        </RenderGuard>
      </div>
    </div>
  )
}
