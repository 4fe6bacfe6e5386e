/*
 * Builds the body of a tool call by choosing views for its input and its output. Questions and
 * task lists replace the whole body; other calls get input, output, error and attachments in that
 * order. The input and output halves divide the work on file changes: written files are drawn from
 * the input, edits and patches from the output's side. Each half returns null or an empty fragment
 * when the other already says enough, so a change to one must be checked against the other.
 */
import { useMemo } from 'react'
import { parseWebSearchResults, readWebSearchProviderArg } from '../../../config/catalogues/web-search-output'
import { useI18n } from '../../../i18n/i18n-provider'
import {
  isEditTool,
  isFileChangeTool,
  isPatchTool,
  isQuestionTool,
  isScriptTool,
  isShellTool,
  isSubagentTool,
  isWebSearchTool,
  isWriteTool,
  normalizeToolName,
} from '../../../lib/tool-names'
import type { ToolPart } from '../../../runtime/opencode/records'
import { getScriptOutputTruncation, getWriteToolPath, metadataOf } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { readTasks } from '../../../runtime/opencode/tool-calls/tool-call-summary'
import { MessageFileAttachments } from '../../messages/attachments/message-file-attachments'
import type { ToolDiffSection } from '../../../kit/diffs/patch-text'
import { buildWriteDiff, getChangedFilePath, getToolDiffCounts, getToolDiffSections } from '../../../kit/diffs/tool-changes'
import { JsonValueSummary } from '../outputs/json-value-summary'
import { cleanSubagentOutput } from '../outputs/output-parsers'
import { TaskList } from '../outputs/task-list'
import { WebSearchResultList } from '../outputs/web-search-results'
import type { ShowToolPopup } from '../popup'
import { formatToolInputSummary } from '../tool-input'
import { useThrottledText } from '../use-throttled-text'
import { BodyNote, ErrorBox } from './body-notes'
import { FileChanges, LspErrorBlock } from './file-changes'
import { getToolLspErrors } from './lsp-errors'
import { MarkdownOutput, ToolOutputContent } from './output-content'
import { ToolOutputSurface } from './output-surface'
import { OutputCode } from './output-text'
import { QuestionOutput } from './question-output'
import { ScriptSource } from './script-source'

type ToolPartBodyProps = {
  part: ToolPart
  /**
   * Paths of changed files are resolved against this and shown relative to it.
   */
  currentDirectory: string
  /** The output was dropped to save memory and is not back yet. */
  isOutputMissing: boolean
  onShowPopup?: ShowToolPopup
}

/** What a call was given and what came of it, as blocks that the card parts by lines. */
export function ToolPartBody(props: ToolPartBodyProps) {
  const { part, onShowPopup } = props
  const { state } = part
  const files = state.status === 'completed' ? state.attachments : undefined
  const tasks = readTasks(state.input)
  // This comes before the task and error handling because the question view draws its own error.
  if (isQuestionTool(part.tool)) return <QuestionOutput state={state} />
  // The output of a task list is the same list once more.
  if (tasks && state.status !== 'error') return <TaskList tasks={tasks} />
  // The error follows the output, so a failed command shows what it printed first and then why it
  // failed.
  return (
    <>
      <CallInput part={part} />
      <CallOutput {...props} />
      {state.status === 'error' && <ErrorBox {...state} />}
      {files && <MessageFileAttachments files={files} className="p-2" onShowPopup={onShowPopup} />}
    </>
  )
}

/** Some tools say all in their title and their output. */
function isInputHidden(tool: string): boolean {
  // The anchors admit the bare name or exactly one of the listed suffixes: `morvalen_web` matches,
  // `morvalen_web_search` does not. Patches and edits are hidden because their change appears as a
  // diff in `CallOutput`.
  return /^morvalen(?:_(?:web|memory|knowledge|notify|render))?$/.test(normalizeToolName(tool)) || isPatchTool(tool) || isEditTool(tool)
}

function CallInput({ part }: { part: ToolPart }) {
  const { t } = useI18n()
  const label = t('chat.toolPart.input')
  const {
    tool,
    state: { input },
  } = part
  // A string in `content` is taken whole. Shell calls skip that case, so a field of this name
  // cannot take the place of their command.
  const text = useMemo(() => {
    if (isInputHidden(tool)) return ''
    return !isShellTool(tool) && typeof input.content === 'string' ? input.content : formatToolInputSummary(input, tool, t)
  }, [tool, input, t])

  // The returns start only after the memo above, since hooks must run in the same order on each
  // render.
  if (isScriptTool(tool)) return <ScriptSource input={input} metadata={metadataOf(part)} />
  // Hidden inputs end here too, as their text is empty, and so does a write whose content is
  // blank.
  if (!text.trim()) return null
  if (isWriteTool(tool)) return <WrittenFile part={part} content={text} />
  // Lists and records make a poor quote.
  if (!isShellTool(tool) && Object.values(input).some((value) => typeof value === 'object' && value !== null)) {
    // A null field does not lead here, although `typeof null` is "object". With a field such as
    // `paths: ["a"]` the whole input is summarised, not just that field.
    return (
      <ToolOutputSurface label={label} maxHeightClass="max-h-60" className="px-3 py-1.5">
        <JsonValueSummary value={input} />
      </ToolOutputSurface>
    )
  }
  return (
    <ToolOutputSurface label={label} maxHeightClass="max-h-60">
      {isShellTool(tool) ? (
        <div dir="ltr" className="flex *:last:min-w-0 *:last:ps-2">
          <span aria-hidden="true" className="py-2 ps-3 font-mono text-code text-faint-foreground select-none">
            $
          </span>
          <OutputCode code={text} language="bash" />
        </div>
      ) : (
        <blockquote dir="auto" className="px-3 py-2 whitespace-pre-wrap text-muted-foreground italic wrap-anywhere">
          {text}
        </blockquote>
      )}
    </ToolOutputSurface>
  )
}

/** All of it as added lines. Where it took the place of other lines, the difference, as the header counts it. */
function WrittenFile({ part, content }: { part: ToolPart; content: string }) {
  const filePath = getWriteToolPath(part.state.input)
  const metadata = metadataOf(part)
  const sections = useMemo((): ToolDiffSection[] => {
    // With 3 removed lines the sections come from the metadata. With none, or with no counts at
    // all, the diff is built from the content instead, and so it is when the metadata yields no
    // sections.
    const changes = getToolDiffCounts(metadata)?.removed ? getToolDiffSections(metadata, '', filePath) : []
    if (changes.length > 0) return changes
    return [{ id: 'written', title: filePath ?? '', filePath, patch: buildWriteDiff(filePath, content), renderMode: 'diff' }]
  }, [metadata, filePath, content])
  return <FileChanges partId={part.id} sections={sections} maxHeightClass="max-h-[50vh]" />
}

/**
 * Tries the views from the most specific to the most general: subagent Markdown, file changes with
 * their errors, search results, then plain output. The order matters, because an earlier match
 * keeps the raw text of the same call from being shown.
 */
function CallOutput({ part, currentDirectory, isOutputMissing, onShowPopup }: ToolPartBodyProps) {
  const { t } = useI18n()
  const { id, tool, state } = part
  const metadata = metadataOf(part)
  // The output of a command is dropped the moment it ends. What has streamed stays until all of it is back.
  const isStreaming = isShellTool(tool) && (state.status === 'running' || isOutputMissing)
  const latest = isOutputMissing ? '' : selectToolOutputText(part)
  // While the output is missing, `latest` is empty, and barring replacement keeps that from wiping
  // the text already on screen.
  const text = useThrottledText({ text: latest, isStreaming, identityKey: id, allowTextReplacement: !isOutputMissing })
  const sections = useMemo(() => {
    // Written files are left out because `CallInput` already shows their diff.
    if (!isFileChangeTool(tool) || isWriteTool(tool)) return []
    return getToolDiffSections(metadata, currentDirectory, getChangedFilePath(tool, state.input, metadata))
  }, [tool, metadata, currentDirectory, state.input])

  const hasText = text.trim() !== ''
  // Only a completed call with its output at hand passes, or a shell with some text, whatever its
  // status. A running search therefore shows nothing yet, while a running command shows what it
  // has printed.
  if ((state.status !== 'completed' || isOutputMissing) && !(isShellTool(tool) && hasText)) return null
  if (hasText && isSubagentTool(tool)) return <MarkdownOutput content={cleanSubagentOutput(text)} onShowPopup={onShowPopup} />

  const problems = getToolLspErrors(tool, state.input, metadata, currentDirectory)
  // A write enters even with no sections and no problems, and then draws nothing, which keeps its
  // output text from appearing below the written file.
  if (sections.length > 0 || problems || isWriteTool(tool)) {
    return (
      <>
        {sections.length > 0 && <FileChanges partId={id} sections={sections} />}
        {problems && <LspErrorBlock {...problems} />}
      </>
    )
  }
  // Text that yields no results falls through to the general view, so it is still shown.
  const results = isWebSearchTool(tool) && hasText && parseWebSearchResults(text)
  if (results) {
    return (
      <ToolOutputSurface label={t('chat.toolPart.output')} maxHeightClass="max-h-[50vh]">
        <WebSearchResultList output={results} providerId={readWebSearchProviderArg(metadata)} />
      </ToolOutputSurface>
    )
  }
  // The truncation note applies to scripts alone and stands below the output, or below the note
  // that there was none.
  const cut = isScriptTool(tool) && getScriptOutputTruncation(metadata)
  return (
    <>
      {hasText ? (
        <ToolOutputContent output={text} part={part} isStreaming={isStreaming} />
      ) : (
        <BodyNote>{t('chat.toolPart.noOutputProduced')}</BodyNote>
      )}
      {cut && (
        <BodyNote>
          <span>
            {t('chat.toolPart.outputTruncated')}
            {cut.outputPath && (
              <>
                {' '}
                — <bdi>{cut.outputPath}</bdi>
              </>
            )}
          </span>
        </BodyNote>
      )}
    </>
  )
}

/** A call that runs, or was interrupted, has its text so far in its metadata. */
function selectToolOutputText(part: ToolPart): string {
  const live = metadataOf(part)?.output
  const output = 'output' in part.state ? part.state.output : undefined
  // A final output wins even when it is empty, since `??` passes over only null and undefined. The
  // live text counts only if it is a string.
  return output ?? (typeof live === 'string' ? live : '')
}
