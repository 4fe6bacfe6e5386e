import { memo, type ReactNode, useEffect, useRef, useState } from 'react'
import { useSkillsStore } from '../../config/skills-store'
import { useI18n } from '../../i18n/i18n-provider'
import { pathBaseName, relativePath } from '../../lib/paths'
import { normalizeToolName } from '../../lib/tool-names'
import type { ToolPart } from '../../runtime/opencode/records'
import { firstText, getToolInputPath, isFinishedToolStatus, metadataOf } from '../../runtime/opencode/tool-call-readers'
import { summarizeToolCall } from '../../runtime/opencode/tool-call-summary'
import { useChatDirectory } from '../../sessions/chat-directory'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { TextEffect } from '../../ui/text-effect'
import { formatToolSummaryTitle } from './card/summary-title'
import { useFileOpener } from './open-tool-file'
import { Favicon, isWebAddress, WebLink } from './outputs/web-link'
import { ToolPathTitle } from './path-title'
import { ToolIcon } from './tool-icon'
import { getToolDisplayInfo } from './tool-registry'

export type ToolActivityEntry = { part: ToolPart }

type StaticToolRowProps = { toolName: string; activities: readonly ToolActivityEntry[]; animateTailText?: boolean }

const linkClasses = 'relative flex min-w-0 items-center gap-1.5 rounded-sm text-info'

/** Calls of one tool in one line: what it is, and what it looked at. */
export const StaticToolRow = memo(function StaticToolRow({ toolName, activities, animateTailText = false }: StaticToolRowProps) {
  const { t } = useI18n()
  const directory = useChatDirectory() ?? ''
  const tool = normalizeToolName(toolName)
  const { displayName } = getToolDisplayInfo(toolName)
  const parts = activities.map(({ part }) => part)
  const isAtWork = parts.some(({ state }) => !isFinishedToolStatus(state.status))
  const isBusy = useMinDuration(isAtWork, 1000)
  const [error] = parts.flatMap(({ state }) => (state.status === 'error' ? [state.error || t('chat.toolPart.failed')] : []))
  const animate = animateTailText && isAtWork

  const subjects = new Map<string, ToolPart>()
  for (const part of parts) {
    const subject = formatToolSummaryTitle(summarizeToolCall(tool, part.state.input, metadataOf(part)), directory, t)
    if (subject && !subjects.has(subject)) subjects.set(subject, part)
  }
  const drawSubject = ([subject, part]: [string, ToolPart]) => {
    const displayPath = subject === '.' ? `${pathBaseName(directory)}/` : subject
    if (tool === 'read') return <ReadEntry key={subject} {...{ part, displayPath, animate }} />
    if (tool === 'skill') return <SkillEntry key={subject} part={part} name={subject} directory={directory} />
    if (tool === 'webfetch' && isWebAddress(subject)) {
      return (
        <WebLink key={subject} href={subject} title={subject} dir="ltr" className={linkClasses}>
          {/* Asking for the icon reaches the site, which the user may yet refuse. */}
          {part.state.status === 'completed' && <Favicon url={subject} />}
          <span className="truncate underline decoration-current/40 underline-offset-2 hover:decoration-current">{subject}</span>
        </WebLink>
      )
    }
    const isSearch = tool === 'grep' || tool === 'glob'
    return (
      <TextEffect
        key={subject}
        variant={animate ? 'generate-effect' : 'static'}
        dir={isSearch ? 'ltr' : 'auto'}
        title={subject}
        className={`truncate text-(--tools-description) ${isSearch ? 'font-mono text-meta leading-5' : ''}`}
      >
        {isSearch ? `"${subject}"` : subject}
      </TextEffect>
    )
  }
  return (
    <div className="mv-static-tool-row @container relative flex h-7 min-w-0 items-center gap-2 text-ui">
      <ToolIcon tool={toolName} className={error ? 'text-error' : 'text-(--tools-icon)'} />
      <span
        title={displayName}
        className={mergeClassNames(
          'shrink-0 font-medium text-(--tools-title) transition-opacity duration-200',
          isBusy && 'opacity-70',
          subjects.size > 0 && '@max-[23rem]:sr-only',
        )}
      >
        {displayName}
      </span>
      {[...subjects].map(drawSubject)}
      {error && <bdi title={error} className="min-w-16 shrink-4 truncate text-error">{error}</bdi>}
    </div>
  )
})

function ReadEntry({ part, displayPath, animate }: { part: ToolPart; displayPath: string; animate: boolean }) {
  const showIcon = useUIStore((state) => state.toolFileIcons)
  const line = getReadOffset(part)
  const title = line ? `${displayPath}:${line}` : displayPath
  return (
    <FileLink path={getToolInputPath(part.state.input) ?? displayPath} line={line} title={title}>
      <ToolPathTitle path={displayPath} title={title} animate={animate} showIcon={showIcon && !displayPath.endsWith('/')} />
    </FileLink>
  )
}

function SkillEntry({ part, name, directory }: { part: ToolPart; name: string; directory: string }) {
  const listed = useSkillsStore(({ skills }) => skills.find((skill) => skill.name === name)?.path)
  const path = listed ?? firstText(metadataOf(part), 'path')
  const label = <bdi className="truncate text-(--tools-description)">{name}</bdi>
  return path ? <FileLink path={path} title={relativePath(path, directory)}>{label}</FileLink> : label
}

/** Plain text where there is nothing to show the file in. */
function FileLink({ path, line, title, children }: { path: string; line?: number; title: string; children: ReactNode }) {
  const { openFile } = useFileOpener()
  if (!openFile) return <span title={title} className="flex min-w-0">{children}</span>
  return (
    <button
      type="button"
      title={title}
      className="-mx-1 flex min-w-0 rounded-md px-1 hover:bg-hover active:bg-active"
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
  const offset = [input.offset, input.line, metadata?.offset, metadata?.line].find(Number.isFinite) as number | undefined
  return offset !== undefined && offset >= 1 ? Math.floor(offset) : undefined
}

/** Stays true for a while after it began, so that a quick call doesn't flicker. */
function useMinDuration(isActive: boolean, duration: number): boolean {
  const [isHeld, setHeld] = useState(isActive)
  const since = useRef(0)
  if (isActive && !isHeld) setHeld(true)
  useEffect(() => {
    if (isActive) since.current = Date.now()
    if (isActive || !isHeld) return undefined
    const timer = setTimeout(() => setHeld(false), since.current + duration - Date.now())
    return () => clearTimeout(timer)
  }, [isActive, isHeld, duration])
  return isHeld
}
