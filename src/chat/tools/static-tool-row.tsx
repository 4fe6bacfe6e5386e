/*
 * Draws one tool call as a single row with an icon, a name, a subject and, after an error, the
 * reason. The row works out its texts from the call's state and hands the subject to a helper that
 * picks a file link, a skill link, a web link or plain text by the kind of tool. Once a call has
 * completed, and the parent has passed a callback, pressing the row loads the output and gives it
 * to that callback. The load takes a while, so the row notes beforehand what the user is at and
 * drops the result if that has changed.
 */
import { memo, type ReactNode, useEffect, useRef, useState } from 'react'
import { useSkillsStore } from '../../config/catalogues/skills-store'
import { useI18n } from '../../i18n/i18n-provider'
import { relativePath } from '../../lib/paths'
import { normalizeToolName } from '../../lib/tool-names'
import type { ToolPart } from '../../runtime/opencode/records'
import { firstText, getToolInputPath, isFinishedToolStatus, metadataOf } from '../../runtime/opencode/tool-calls/tool-call-readers'
import { summarizeToolCall } from '../../runtime/opencode/tool-calls/tool-call-summary'
import { noteAttention } from '../../sessions/attention'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { countOverlays } from '../../ui/dialogs/overlay-stack'
import { Spinner } from '../../ui/spinner'
import { TextEffect } from '../../ui/text/text-effect'
import { toast } from '../../ui/toast'
import { formatToolSummaryTitle } from './card/summary-title'
import { loadCallPopup } from './dialog/call-popup'
import { useFileOpener } from './open-tool-file'
import { Favicon, isWebAddress, WebLink } from './outputs/web-link'
import { ToolPathTitle } from '../../ui/text/path-title'
import type { ShowToolPopup } from './popup'
import { shownOnHover, SmallIconButton } from '../../ui/small-icon-button'
import { ToolIcon } from './tool-icon'
import { useToolName } from './tool-registry'

/**
 * Without `onShowPopup` the row has no button and doesn't react to the mouse. `animateTailText`
 * has an effect only while the call is unfinished.
 */
type StaticToolRowProps = { part: ToolPart; animateTailText?: boolean; onShowPopup?: ShowToolPopup }

/** A call in one line: what it is, and what it looked at. What it found there opens in a dialog. */
export const StaticToolRow = memo(function StaticToolRow({ part, animateTailText = false, onShowPopup }: StaticToolRowProps) {
  const { t } = useI18n()
  const directory = useChatDirectory() ?? ''
  const { tool, state } = part
  const displayName = useToolName(tool)
  const isAtWork = !isFinishedToolStatus(state.status)
  // Dims the name for at least a second, while the animation of the subject follows `isAtWork` and
  // ends with the call itself.
  const isBusy = useMinDuration(isAtWork, 1000)
  // This is false unless the status is `error`, so nothing is drawn for other calls. A stopped
  // call gets a fixed wording in place of its own message, and an empty message falls back to a
  // general one.
  const error =
    state.status === 'error' &&
    (state.halt === 'stopped' ? t('chat.toolPart.background.stopped') : state.error || t('chat.toolPart.failed'))
  // An error with any `halt` isn't counted as a failure: its text stays muted and the icon keeps
  // its usual colour.
  const hasFailed = state.status === 'error' && !state.halt
  const subject = formatToolSummaryTitle(summarizeToolCall(tool, state.input, metadataOf(part)), directory, t)

  const [isLoading, setLoading] = useState(false)
  // This being undefined is what switches off the button, the pointer cursor and the click on the
  // row, so the three stay in step.
  const showOutput =
    onShowPopup && state.status === 'completed'
      ? () => {
          // A second press while the output loads would otherwise start another load and could
          // show the dialog twice.
          if (isLoading) return
          setLoading(true)
          // Taken before the load starts, as it is the state to compare with when the load ends.
          const attention = noteAttention()
          // Joined into one string so that two readings can be compared with `===`, which two
          // arrays would always fail.
          const readAbove = () => [countOverlays(), getOpenMainSurface(useUIStore.getState())].join()
          const before = readAbove()
          void loadCallPopup(part, subject || displayName, directory)
            .then(
              // Whoever has gone on keeps the keys, and what has been opened since stays in front.
              (popup) => !attention.hasMoved() && readAbove() === before && onShowPopup(popup),
              () => toast.error(t('chat.toolPart.outputLoadFailed')),
            )
            .finally(() => setLoading(false))
        }
      : undefined

  // A click on a link or button inside the row is left to that element, or it would open the
  // dialog as well. A click that ends a text selection is ignored too, so that the row's text can
  // be copied. In a narrow row that has a subject, the name is hidden from view but kept for
  // screen readers.
  return (
    // The whole line is the mouse's way to what the button at its end does.
    <div
      data-status={state.status}
      className={mergeClassNames(
        'mv-static-tool-row group/call @container relative -mx-2 flex min-h-7 min-w-0 items-center gap-2 rounded-lg ps-2 pe-1 text-ui',
        'pointer-coarse:min-h-touch',
        showOutput && 'cursor-pointer hover:bg-hover active:bg-active',
      )}
      onClick={({ target }) => !(target as Element).closest('a, button') && getSelection()?.isCollapsed !== false && showOutput?.()}
    >
      {isLoading ? <Spinner className="size-3.5" /> : <ToolIcon tool={tool} className={hasFailed ? 'text-error' : 'text-(--tools-icon)'} />}
      <span
        title={displayName}
        className={mergeClassNames(
          'shrink-0 font-medium text-(--tools-title) transition-opacity duration-200',
          isBusy && 'opacity-70',
          subject && '@max-sm:sr-only',
        )}
      >
        {displayName}
      </span>
      {subject && <Subject part={part} subject={subject} directory={directory} animate={animateTailText && isAtWork} />}
      {error && (
        <bdi
          title={error}
          className={`line-clamp-3 min-w-[40%] flex-1 wrap-anywhere ${hasFailed ? 'text-error' : 'text-muted-foreground'}`}
        >
          {error}
        </bdi>
      )}
      {showOutput && (
        <SmallIconButton
          icon="fullscreen"
          label={t('chat.toolPart.showOutputOf', { call: `${displayName} ${subject}`.trim() })}
          tooltip={t('chat.toolPart.showOutput')}
          className={`ms-auto ${shownOnHover}`}
          onPress={showOutput}
        />
      )}
    </div>
  )
})

/**
 * Tools without a case of their own fall through to plain text, as does a `webfetch` whose subject
 * is not a web address.
 */
function Subject({ part, subject, directory, animate }: { part: ToolPart; subject: string; directory: string; animate: boolean }) {
  const tool = normalizeToolName(part.tool)
  if (tool === 'read') return <ReadEntry part={part} displayPath={subject} animate={animate} />
  if (tool === 'skill') return <SkillEntry part={part} name={subject} directory={directory} />
  if (tool === 'webfetch' && isWebAddress(subject)) {
    return (
      <WebLink href={subject} title={subject} dir="ltr" className="relative flex min-w-0 items-center gap-1.5 rounded-sm text-info">
        {/* Asking for the icon reaches the site, which the user may yet refuse. */}
        {part.state.status === 'completed' && <Favicon url={subject} />}
        <span className="truncate underline decoration-current/40 underline-offset-2 hover:decoration-current">{subject}</span>
      </WebLink>
    )
  }
  // Patterns are code, so they are set in a fixed font, from left to right in any language, and in
  // quotes that make blanks at their ends visible.
  const isSearch = tool === 'grep' || tool === 'glob'
  return (
    <TextEffect
      variant={animate ? 'generate-effect' : 'static'}
      dir={isSearch ? 'ltr' : 'auto'}
      title={subject}
      className={`truncate text-(--tools-description) ${isSearch ? 'font-mono text-meta leading-5' : ''}`}
    >
      {isSearch ? `"${subject}"` : subject}
    </TextEffect>
  )
}

function ReadEntry({ part, displayPath, animate }: { part: ToolPart; displayPath: string; animate: boolean }) {
  // The user's setting decides on the icon, except that a path ending in a slash never gets one.
  const showIcon = useUIStore((state) => state.toolFileIcons)
  const line = getReadOffset(part)
  // With a path of `src/a.ts` and a start at 40 this gives `src/a.ts:40`. The link opens the path
  // from the input, as `displayPath` is worded for reading and serves only where the input has
  // none.
  const title = line ? `${displayPath}:${line}` : displayPath
  return (
    <FileLink path={getToolInputPath(part.state.input) ?? displayPath} line={line} title={title}>
      <ToolPathTitle path={displayPath} title={title} animate={animate} showIcon={showIcon && !displayPath.endsWith('/')} />
    </FileLink>
  )
}

function SkillEntry({ part, name, directory }: { part: ToolPart; name: string; directory: string }) {
  // The selector answers with a string, so the row is drawn again only when this skill's path
  // changes, not on every change of the store.
  const listed = useSkillsStore(({ skills }) => skills.find((skill) => skill.name === name)?.path)
  // The path in the call's metadata stands in when the skill is not listed. With neither, the name
  // appears without a link.
  const path = listed ?? firstText(metadataOf(part), 'path')
  const label = <bdi className="truncate text-(--tools-description)">{name}</bdi>
  return path ? (
    <FileLink path={path} title={relativePath(path, directory)}>
      {label}
    </FileLink>
  ) : (
    label
  )
}

/** Plain text where there is nothing to show the file in. */
function FileLink({ path, line, title, children }: { path: string; line?: number; title: string; children: ReactNode }) {
  const { openFile } = useFileOpener()
  if (!openFile)
    return (
      <span title={title} className="flex min-w-0">
        {children}
      </span>
    )
  return (
    <button
      type="button"
      title={title}
      className="mv-touch-target -mx-1 flex min-w-0 rounded-md px-1 hover:bg-hover active:bg-active"
      onClick={() => openFile(path, line)}
    >
      {children}
    </button>
  )
}

/** The line at which a read began. */
function getReadOffset(part: ToolPart): number | undefined {
  const { input } = part.state
  const metadata = metadataOf(part)
  // The first finite number wins, input before metadata. `Number.isFinite` doesn't convert, so a
  // text such as "12" is passed over.
  const offset = [input.offset, input.line, metadata?.offset, metadata?.line].find(Number.isFinite) as number | undefined
  // Lines count from 1, so anything lower gives no line. A value of 12.7 becomes 12.
  return offset !== undefined && offset >= 1 ? Math.floor(offset) : undefined
}

/** Stays true for a while after it began, so that a quick call doesn't flicker. */
function useMinDuration(isActive: boolean, duration: number): boolean {
  const [isHeld, setHeld] = useState(isActive)
  const since = useRef(0)
  // Set while rendering, not in the effect, so that no frame is painted with the old value.
  if (isActive && !isHeld) setHeld(true)
  useEffect(() => {
    // Work that starts again during the hold moves the start, and the full duration counts from
    // there.
    if (isActive) since.current = Date.now()
    if (isActive || !isHeld) return undefined
    // With a duration of 1000, work that began at 5000 and ended at 5300 is held for another 700
    // ms. Work that took longer gives a negative delay, which the timer treats as zero.
    const timer = setTimeout(() => setHeld(false), since.current + duration - Date.now())
    // Clears the timer if work resumes or the row goes away, or an old timer would end the new
    // hold early.
    return () => clearTimeout(timer)
  }, [isActive, isHeld, duration])
  return isHeld
}
