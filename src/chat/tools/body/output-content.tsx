/*
 * Tidies the text of a tool's output and picks a view by its content first and its tool second:
 * detected JSON, then a shell's scrolling box, then code in a guessed language. Markdown has a
 * separate entry, which the caller chooses itself. All of them draw inside the same kind of
 * surface.
 */
import { useMemo } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { isShellTool } from '../../../lib/tool-names'
import { MarkdownContent } from '../../../markdown/markdown-content'
import type { ToolPart } from '../../../runtime/opencode/records'
import { detectJsonOutput } from '../outputs/output-parsers'
import type { ShowToolPopup } from '../popup'
import { flattenTerminalOutput } from '../terminal-output'
import { getToolOutputLanguage } from '../tool-input'
import { JsonOutputView } from './json-output-view'
import { ToolOutputSurface } from './output-surface'
import { CopyOutputButton, OutputCode, StreamingOutputText } from './output-text'

/** The text that a tool answered, in the view that fits it. */
export function ToolOutputContent({ output, part, isStreaming }: { output: string; part: ToolPart; isStreaming: boolean }) {
  const label = useI18n().t('chat.toolPart.output')
  const isShell = isShellTool(part.tool)
  // Only newlines are cut from the front, so the first line keeps its indentation: two newlines
  // followed by "  a" leave "  a".
  const text = useMemo(() => (isShell ? flattenTerminalOutput(output) : output).replace(/^\n+/, '').trimEnd(), [isShell, output])
  // While text streams in, the detector gets an empty string instead, so a growing output is not
  // parsed again with each chunk.
  const json = useMemo(() => detectJsonOutput(isStreaming ? '' : text), [isStreaming, text])

  // This comes before the shell branch, so a command that printed JSON changes from the scrolling
  // box to the JSON view once its stream ends.
  if (json.isJson) return <JsonOutputView data={json.data} renderedOutput={text} />
  if (isShell) {
    // The same box while it streams and after, so that the reader keeps their place in it.
    return (
      <ToolOutputSurface
        label={label}
        maxHeightClass="max-h-[46vh]"
        className="pointer-coarse:pr-6"
        followKey={isStreaming ? text : undefined}
        beginsAtEnd
        controls={<CopyOutputButton output={text} />}
      >
        <StreamingOutputText output={text} />
      </ToolOutputSurface>
    )
  }
  // Only calls of other tools than the shell, with text that was not detected as JSON, get this
  // far.
  const language = getToolOutputLanguage(part.tool, text, part.state.input)
  // A tool that answers JSON as a rule has answered something else here.
  return (
    <ToolOutputSurface label={label}>
      <OutputCode code={text} language={language === 'json' ? 'text' : language} />
    </ToolOutputSurface>
  )
}

export function MarkdownOutput({ content, onShowPopup }: { content: string; onShowPopup?: ShowToolPopup }) {
  return (
    <ToolOutputSurface label={useI18n().t('chat.toolPart.output')} className="px-3 py-2">
      <MarkdownContent content={content} variant="tool" onShowPopup={onShowPopup} />
    </ToolOutputSurface>
  )
}
