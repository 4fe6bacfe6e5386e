import { parseWebSearchResults } from '../../../config/web-search-output'
import { useI18n } from '../../../i18n/i18n-provider'
import { getLanguageForPath } from '../../../lib/languages'
import { isPatchTool, isShellTool, isSubagentTool, isWebSearchTool, isWriteTool, normalizeToolName } from '../../../lib/tool-names'
import { MarkdownContent } from '../../../markdown/markdown-content'
import type { ToolInput } from '../../../runtime/opencode/records'
import { getWriteToolPath } from '../../../runtime/opencode/tool-call-readers'
import { Dialog, DialogContent, DialogTitle } from '../../../ui/dialog'
import { FileIcon } from '../../../ui/file-icon'
import { JsonTreeView } from '../../../ui/json-tree-view'
import { OutputCode } from '../body/output-text'
import { type DiffLayout, DiffLayoutToggle, useDiffLayout } from '../diffs/diff-layout'
import { ToolDiffBlock } from '../diffs/tool-diff-block'
import { detectJsonOutput, parseReadOutput } from '../outputs/output-parsers'
import { GlobOutput, GrepOutput } from '../outputs/search-views'
import { WebSearchResultList } from '../outputs/web-search-results'
import { ToolIcon } from '../tool-icon'
import { formatToolInputSummary, readInputField } from '../tool-input'
import { HighlightedLinesView } from './highlighted-lines-view'
import type { ViewerProps } from './viewer-frame'

/** A text at full size: what a tool was given and answered, or an attached file. */
export function OutputView(props: ViewerProps) {
  const { popup: { open, title, isDiff, metadata: { tool = '', input = {} } = {} }, onOpenChange, isMobile } = props
  const [layout, setLayout] = useDiffLayout(open && title)
  const caption = isShellTool(tool) ? 'Command:' : isSubagentTool(tool) ? 'Subagent Details:' : 'Input:'
  return (
    <Dialog open={open} onOpenChange={(isOpen) => onOpenChange(isOpen)}>
      <DialogContent className={`max-h-[90vh] gap-0 overflow-hidden p-0 ${isMobile ? 'max-w-[95vw]' : 'max-w-5xl'}`}>
        <div className="flex min-h-13 shrink-0 items-center gap-2 py-3 ps-4 pe-12">
          {tool ? <ToolIcon tool={tool} className="text-muted-foreground" /> : <FileIcon filePath={title} />}
          <DialogTitle className="min-w-0 flex-1 p-0 wrap-anywhere"><bdi>{title}</bdi></DialogTitle>
          {isDiff && <DiffLayoutToggle mode={layout} onModeChange={setLayout} />}
        </div>
        <div role="group" aria-label={title} tabIndex={0} className="max-h-[75vh] overflow-y-auto border-t bg-background -outline-offset-2">
          {Object.keys(input).length > 0 && !isPatchTool(tool) && (
            <div className="border-b">
              <p className="px-3 pt-2 text-meta font-medium text-muted-foreground">{caption}</p>
              <Input tool={tool} input={input} />
            </div>
          )}
          <Output {...props} layout={layout} />
        </div>
      </DialogContent>
    </Dialog>
  )
}

function Input({ tool, input }: { tool: string; input: ToolInput }) {
  const [command, prompt, content, task, agent] = ['command', 'prompt', 'content', 'description', 'agent']
    .map((key) => readInputField(input, key))
  if (isShellTool(tool) && command) return <OutputCode code={command} language="bash" />
  if (isSubagentTool(tool) && prompt) {
    const details = [task && `Task: ${task}`, agent && `Agent: ${agent}`, 'Instructions:', prompt]
    return <OutputCode code={details.filter(Boolean).join('\n')} language="text" />
  }
  if (isWriteTool(tool) && content) {
    const lines = content.split(/\r?\n/).map((text, index) => ({ text, lineNumber: index + 1, isInfo: false }))
    return <HighlightedLinesView lines={lines} language={getLanguageForPath(getWriteToolPath(input) ?? '') ?? 'text'} />
  }
  return <OutputCode code={formatToolInputSummary(input, tool)} language="text" />
}

function Output({ popup: { content, language, isDiff, metadata }, isMobile, layout }: ViewerProps & { layout: DiffLayout }) {
  const { t } = useI18n()
  const tool = normalizeToolName(metadata?.tool ?? '')
  if (isDiff) return <ToolDiffBlock diff={content} diffViewMode={layout} />
  if (!content.trim()) {
    return (
      <div className="p-8 text-center">
        <p className="font-medium">{t('chat.toolOutputDialog.commandCompleted')}</p>
        <p className="text-muted-foreground">{t('chat.toolOutputDialog.noOutputProduced')}</p>
      </div>
    )
  }
  if (tool === 'grep') return <GrepOutput output={content} isCompact={isMobile} />
  if (tool === 'glob') return <GlobOutput output={content} isCompact={isMobile} />
  const results = isWebSearchTool(tool) && parseWebSearchResults(content)
  if (results) return <WebSearchResultList output={results} providerId={null} />
  if (tool === 'reasoning' || isSubagentTool(tool) || isWebSearchTool(tool)) {
    return <div className="p-3"><MarkdownContent content={content} variant={tool === 'reasoning' ? 'reasoning' : 'tool'} /></div>
  }
  if (tool === 'read') {
    const path = getWriteToolPath(metadata?.input ?? {}) ?? ''
    return <HighlightedLinesView lines={parseReadOutput(content).lines} language={language ?? getLanguageForPath(path) ?? 'text'} />
  }
  if (detectJsonOutput(content).isJson) return <JsonTreeView jsonString={content} initiallyExpandedDepth={3} maxHeight="70vh" />
  return <OutputCode code={content} language={language ?? 'text'} />
}
