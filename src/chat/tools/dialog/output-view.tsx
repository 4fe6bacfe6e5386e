/*
 * Shows a text in a scrolling dialog, under a title with the icon of its tool or file.
 * `OutputView` draws the dialog and a summary of the call's input, and `Output` chooses the view
 * for the content. That choice goes by the tool's name first and by the content after that, with
 * highlighted code as the last resort. Text from `read` is parsed into numbered lines on the way.
 */
import { useMemo } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { normalizeToolName } from '../../../lib/tool-names'
import { Dialog, DialogContent, DialogTitle } from '../../../ui/dialogs/dialog'
import { FileIcon } from '../../../ui/icons/file-icon'
import { JsonTreeView } from '../../../ui/json-tree/json-tree-view'
import { OutputCode } from '../body/output-text'
import { detectJsonOutput, parseReadOutput } from '../outputs/output-parsers'
import { GlobOutput, GrepOutput } from '../outputs/search-views'
import { ToolIcon } from '../tool-icon'
import { formatToolInputSummary } from '../tool-input'
import { HighlightedLinesView } from './highlighted-lines-view'
import type { ViewerProps } from './viewer-frame'

/** A text at full size: an attached file, or the answer of a call that has only a line in the transcript and no card. */
export function OutputView(props: ViewerProps) {
  // A popup without metadata, such as one for an attached file, gets an empty tool and no input.
  // It then shows a file icon chosen by the title and no summary.
  const {
    popup: { open, title, metadata: { tool = '', input = {} } = {} },
    onOpenChange,
    isMobile,
  } = props
  const { t } = useI18n()
  return (
    <Dialog open={open} onOpenChange={(isOpen) => onOpenChange(isOpen)}>
      <DialogContent className={`max-h-[90vh] gap-0 overflow-hidden p-0 ${isMobile ? 'max-w-[95vw]' : 'max-w-5xl'}`}>
        <div className="flex min-h-13 shrink-0 items-center gap-2 py-3 ps-4 pe-12">
          {tool ? <ToolIcon tool={tool} className="text-muted-foreground" /> : <FileIcon filePath={title} />}
          <DialogTitle title={title} className="line-clamp-2 min-w-0 flex-1 p-0 wrap-anywhere">
            <bdi>{title}</bdi>
          </DialogTitle>
        </div>
        <div role="group" aria-label={title} tabIndex={0} className="max-h-[75vh] overflow-y-auto border-t bg-background -outline-offset-2">
          {/* A single field is what the title says. */}
          {Object.keys(input).length > 1 && (
            <p dir="ltr" className="border-b px-3 py-2 text-meta whitespace-pre-wrap text-muted-foreground wrap-anywhere">
              {formatToolInputSummary(input, tool, t)}
            </p>
          )}
          <Output {...props} />
        </div>
      </DialogContent>
    </Dialog>
  )
}

/**
 * The order of the checks matters, since the first one that fits decides.
 */
function Output({ popup: { content, language = 'text', metadata }, isMobile }: ViewerProps) {
  const { t } = useI18n()
  const tool = normalizeToolName(metadata?.tool ?? '')
  // Content of nothing but whitespace counts as no output. Other content is passed on untrimmed,
  // so leading indentation survives.
  if (!content.trim()) return <p className="p-8 text-center text-muted-foreground">{t('chat.toolOutputDialog.noOutputProduced')}</p>
  if (tool === 'grep') return <GrepOutput output={content} isCompact={isMobile} />
  if (tool === 'glob') return <GlobOutput output={content} isCompact={isMobile} />
  // Comes before the JSON check, so what `read` returned keeps its line numbers even where the
  // content would pass as JSON.
  if (tool === 'read') return <ReadOutputView content={content} language={language} />
  // From here on the content decides, for other tools as well as for texts without a tool.
  if (detectJsonOutput(content).isJson) return <JsonTreeView jsonString={content} initiallyExpandedDepth={3} maxHeight="70vh" />
  return <OutputCode code={content} language={language} />
}

function ReadOutputView({ content, language }: { content: string; language: string }) {
  // Parsing once per content also keeps `lines` the same array, on which `HighlightedLinesView`
  // bases its own memo. A new array at each render would join the whole text again.
  const { type, lines } = useMemo(() => parseReadOutput(content), [content])
  // The entries of a directory are names and not code, so the popup's language is not applied to
  // them.
  return <HighlightedLinesView lines={lines} language={type === 'directory' ? 'text' : language} />
}
