/*
 * Draws the row that every tool call shares, and below it either the open body or, for file
 * changes, the list of changed files. The views for shells and subagents pass in a part whose
 * state is already adjusted, with a header for what the part cannot say. Title, counts, icon and
 * actions are all worked out from that part on each render; whether the card is open is held by
 * the caller. Opening mounts the body, which in turn fetches an output that was dropped.
 */
import { useId, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { isFileChangeTool, isShellTool, isWriteTool, normalizeToolName } from '../../../lib/tool-names'
import type { ToolPart } from '../../../runtime/opencode/records'
import { firstText, isFinishedToolStatus, metadataOf } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { summarizeToolCall } from '../../../runtime/opencode/tool-calls/tool-call-summary'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon } from '../../../ui/icons/icon'
import { TryAgainButton } from '../../../ui/load-failure'
import { Spinner } from '../../../ui/spinner'
import { TextEffect } from '../../../ui/text/text-effect'
import { BodyNote } from '../body/body-notes'
import { ToolPartBody } from '../body/tool-part-body'
import { DiffCountsText } from '../../../kit/diffs/diff-counts'
import { firstChangedLine } from '../../../kit/diffs/patch-text'
import { getChangedFilePath, getToolDiffCounts, getToolDiffSections } from '../../../kit/diffs/tool-changes'
import { type FileOpener, useFileOpener } from '../open-tool-file'
import { ToolPathTitle } from '../../../ui/text/path-title'
import { shownOnHover, SmallIconButton } from '../../../ui/small-icon-button'
import { ToolIcon } from '../tool-icon'
import { useToolName } from '../tool-registry'
import { CallBadges, CallDuration } from './call-facts'
import type { ToolPartCardProps } from './card-props'
import { ChangedFilesSummary } from './changed-files-summary'
import { OpenSubagentButton } from './open-subagent-button'
import { useRestoredToolOutput } from './restored-output'
import { formatToolSummaryTitle } from './summary-title'

/** Closed it is a row among rows, open a card. The frame takes no room, so nothing of the header moves between the two. */
export function ToolPartCard(props: ToolPartCardProps) {
  const { part, isExpanded, onToggle, isMobile, alwaysShowActions, animateTailText, header, subagentSessionId } = props
  const { t } = useI18n()
  const bodyId = useId()
  // Without a directory the empty string is passed on, since the title and diff helpers take a
  // string.
  const directory = useChatDirectory() ?? ''
  const opener = useFileOpener()
  const { state } = part
  const tool = normalizeToolName(part.tool) || 'tool'
  const toolName = useToolName(tool)
  // A session moves to a folder, which has no file type.
  const showFileIcons = useUIStore((ui) => ui.toolFileIcons) && tool !== 'session_move'
  const metadata = metadataOf(part)
  const summary = summarizeToolCall(tool, state.input, metadata)
  const title = formatToolSummaryTitle(summary, directory, t)
  const counts = isFileChangeTool(tool) ? getToolDiffCounts(metadata) : null
  const isAtWork = !isFinishedToolStatus(state.status)
  // Only a real failure colours the icon. A call that was halted, or labelled as stopped, ended by
  // decision and keeps the usual colour.
  const hasFailed = state.status === 'error' && !state.halt && header?.label !== 'stopped'
  // Text is animated only while the call is unfinished, so finished calls appear at once.
  const animate = Boolean(animateTailText) && isAtWork
  // Limited to completed calls: one that is still running or has failed offers no file to open.
  const filePath = isFileChangeTool(tool) && state.status === 'completed' ? getChangedFilePath(tool, state.input, metadata) : undefined
  const openFile = filePath && opener.openFile ? () => openChangedFile(opener, part, filePath, directory) : undefined
  // In an editor the file is what one wants to see; the card then opens by its arrow alone.
  const opensInEditor = opener.isEditor && !isExpanded ? openFile : undefined
  const toggle = () => onToggle(part.id)
  // Either false or the class that hides an action until hover. An open card, or
  // alwaysShowActions, keeps the actions in view.
  const onHover = !alwaysShowActions && !isExpanded && shownOnHover

  // The main button's "before" layer is positioned against the whole row, so a click anywhere in
  // the row reaches it. The actions and figures after it let the pointer through, except for the
  // action buttons themselves; without that, the gaps between them would be dead spots. Those
  // buttons stay outside the main one because buttons must not be nested. The frame is an "after"
  // layer that ignores the pointer and so does not block the body. The body's id is referred to
  // only while the body exists.
  return (
    <div
      data-tool-card={tool}
      data-status={state.status}
      className={mergeClassNames(
        '@container relative -mx-2 min-w-0 rounded-lg text-ui',
        isExpanded && 'mb-2 overflow-clip after:pointer-events-none after:absolute after:inset-0 after:z-10 after:rounded-lg after:border',
      )}
    >
      <div className={`group/call relative flex h-7 items-center gap-2 px-2 pointer-coarse:h-touch ${isExpanded ? 'bg-muted' : ''}`}>
        <button
          type="button"
          aria-expanded={isExpanded}
          aria-controls={isExpanded ? bodyId : undefined}
          className={mergeClassNames(
            'flex min-w-0 flex-1 items-center gap-2 text-start outline-none before:absolute before:inset-0 before:rounded-lg',
            'before:-outline-offset-2 before:outline-focus hover:before:bg-hover focus-visible:before:outline-2 active:before:bg-active',
            isExpanded && 'before:rounded-b-none',
          )}
          onClick={opensInEditor ?? toggle}
        >
          <span className="relative flex min-w-0 items-center gap-2">
            {isAtWork ? (
              <span role="img" aria-label={t('chat.toolPart.running')}>
                <Spinner className="size-3.5 text-primary" />
              </span>
            ) : (
              <ToolIcon tool={tool} className={hasFailed ? 'text-error' : 'text-(--tools-icon)'} />
            )}
            <span className={mergeClassNames('max-w-64 shrink-0 truncate font-medium text-(--tools-title)', title && '@max-sm:sr-only')}>
              {toolName}
            </span>
            {summary?.kind === 'path' ? (
              <ToolPathTitle path={title} animate={animate} showIcon={showFileIcons} fill={false} />
            ) : (
              <TextEffect
                variant={animate ? 'generate-effect' : 'static'}
                dir={isShellTool(tool) ? 'ltr' : 'auto'}
                title={title}
                data-searched-text={header?.isSearched}
                className={mergeClassNames('truncate text-(--tools-description)', isShellTool(tool) && 'font-mono text-meta leading-5')}
              >
                {title}
              </TextEffect>
            )}
            <CallBadges part={part} label={header?.label} />
          </span>
        </button>
        {/* Before the figures, which end where the text does. A finger needs the arrow, at the edge in all rows. */}
        <span className="pointer-events-none relative -me-1 flex items-center justify-end pointer-coarse:order-last *:[button]:pointer-events-auto">
          {openFile && !opener.isEditor && (
            <SmallIconButton icon="file-text" label={t('chat.toolPart.openFile')} className={onHover || undefined} onPress={openFile} />
          )}
          {opensInEditor ? (
            <SmallIconButton icon="arrow-down-s" label={t('chat.toolPart.changes')} onPress={toggle} />
          ) : (
            <Icon
              name="arrow-down-s"
              className={mergeClassNames(
                'mx-1 text-muted-foreground transition-transform pointer-coarse:order-last',
                isExpanded && 'rotate-180',
                onHover,
              )}
            />
          )}
          {header?.stop && <SmallIconButton icon="stop" label={header.stop.ariaLabel} onPress={header.stop.onStop} />}
          {subagentSessionId && (
            <OpenSubagentButton sessionId={subagentSessionId} agent={firstText(state.input, 'agent')} isMobile={isMobile} />
          )}
        </span>
        <span className="pointer-events-none relative flex items-center gap-2 empty:hidden">
          {counts && <DiffCountsText {...counts} />}
          {!header?.durationUnknown && <CallDuration state={state} />}
        </span>
      </div>
      {isExpanded ? (
        <OpenCard id={bodyId} directory={directory} {...props} />
      ) : (
        isFileChangeTool(tool) && <ChangedFilesSummary metadata={metadata} currentDirectory={directory} showFileIcons={showFileIcons} />
      )}
    </div>
  )
}

/**
 * Mounted only while the card is open, which is why the restoring below is enabled without a
 * condition. Closing the card drops the hook's state but not the request, whose result still
 * reaches the store.
 */
function OpenCard({ id, directory, part, onShowPopup }: ToolPartCardProps & { id: string; directory: string }) {
  const { t } = useI18n()
  const restored = useRestoredToolOutput(part, true)
  // A card that was open while the call ran needs no room kept for its output.
  const [wasOpenEarly] = useState(!isFinishedToolStatus(part.state.status))
  // If the card was opened on a finished call, an empty note stands there from the start of the
  // load and is filled once the load proves slow, so the text does not push the content below it
  // down. A card opened early gets the note only with the text in it. The body is told that the
  // output is missing both while loading and after a failure.
  return (
    <div id={id} className="bg-background *:border-t">
      <ToolPartBody part={part} currentDirectory={directory} isOutputMissing={restored.status !== 'whole'} onShowPopup={onShowPopup} />
      {restored.status === 'loading' && (restored.showProgress || !wasOpenEarly) && (
        <BodyNote>
          {restored.showProgress && (
            <>
              <Spinner className="size-3.5" />
              {t('chat.toolPart.outputLoading')}
            </>
          )}
        </BodyNote>
      )}
      {restored.status === 'failed' && (
        <BodyNote>
          {t('chat.toolPart.outputLoadFailed')}
          <TryAgainButton size="xs" onClick={restored.retry} />
        </BodyNote>
      )}
    </div>
  )
}

/**
 * Opens a changed file at its first changed line. In an editor a known patch leads to the diff;
 * without a patch, or outside an editor, the file itself opens.
 */
function openChangedFile({ isEditor, openFile, openDiff }: FileOpener, part: ToolPart, path: string, directory: string): void {
  // A write gets no sections and thus no patch, so it opens as a plain file even in an editor.
  const sections = isWriteTool(part.tool) ? [] : getToolDiffSections(metadataOf(part), directory, path)
  // If no section carries exactly this path, the first one stands in for it; with no sections at
  // all the patch is undefined.
  const patch = (sections.find(({ filePath }) => filePath === path) ?? sections[0])?.patch
  const line = firstChangedLine(patch)
  if (isEditor && patch) openDiff?.(path, { line, patch })
  else openFile?.(path, line)
}
