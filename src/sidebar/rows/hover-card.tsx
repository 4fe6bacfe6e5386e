import { useEffect, useState, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { listLinkedWork } from '../../sessions/metadata/linked-work'
import { getSessionAssistSuggestion } from '../../sessions/metadata/session-assist'
import { sessionActivityTime } from '../../sessions/lists/session-records'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'
import { useUIStore } from '../../shell/ui-store'
import { describePull } from '../../kit/rows/branch-icon'
import { lookOfPull } from '../../shell/branch-pulls'
import { Icon } from '../../ui/icons/icon'
import { lateView } from '../../ui/late-view'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import type { SessionRow } from '../model/sidebar-row'
import { branchOfRow, projectLabelOfRow } from './row-facts'
import type { RowState } from './row-state'

const LinkedWorkLines = lateView(() => import('./linked-work-lines').then((module) => module.LinkedWorkLines))

const restTime = 600

/** True once the mouse has come to the element by itself and stayed. A list that scrolls under it opens nothing, and closes this. */
function useRestingPointer(ref: RefObject<HTMLElement | null>): boolean {
  const [isResting, setResting] = useState(false)
  useEffect(() => {
    const element = ref.current
    if (!element) return undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    const leave = () => {
      clearTimeout(timer)
      timer = undefined
      document.removeEventListener('scroll', leaveOnScroll, true)
      setResting(false)
    }
    const leaveOnScroll = ({ target }: Event) => target instanceof Node && target.contains(element) && leave()
    const rest = ({ pointerType, buttons }: PointerEvent) => {
      if (pointerType !== 'mouse' || buttons !== 0 || timer !== undefined) return
      timer = setTimeout(() => setResting(true), restTime)
      document.addEventListener('scroll', leaveOnScroll, { capture: true, passive: true })
    }
    const stopped = new AbortController()
    element.addEventListener('pointermove', rest, stopped)
    for (const name of ['pointerleave', 'pointerdown', 'keydown']) element.addEventListener(name, leave, stopped)
    return () => {
      stopped.abort()
      leave()
    }
  }, [ref])
  return isResting
}

type CardProps = { row: SessionRow; state: RowState }

/** Beside the row: its whole title, where it works, and what happened last. */
export function HoverCard({ mainRef, ...card }: CardProps & { mainRef: RefObject<HTMLElement | null> }) {
  const { direction } = useI18n()
  if (!useRestingPointer(mainRef)) return null
  return (
    <Tooltip open disableHoverablePopup>
      <TooltipTrigger render={<span className="pointer-events-none absolute inset-0" />} />
      <TooltipContent
        side={direction === 'rtl' ? 'left' : 'right'}
        align="start"
        sideOffset={8}
        className="flex flex-col gap-1 px-2.5 py-2"
      >
        <Card {...card} />
      </TooltipContent>
    </Tooltip>
  )
}

function Card({ row, state: { title, isWorking, project, pull } }: CardProps) {
  const { t } = useI18n()
  const { session } = row.node
  const projectLabel = projectLabelOfRow(row, project)
  const recap = useUIStore((state) => state.sessionRecapEnabled) && !isWorking && getSessionAssistSuggestion(session)?.recap
  const works = listLinkedWork(session, pull)
  const lines = [
    ['folder', projectLabel], ['git-branch', branchOfRow(row)], ['time', formatRelativeTimeShort(sessionActivityTime(session))],
  ] as const
  return (
    <>
      <p dir="auto" className="line-clamp-4 text-ui font-medium wrap-anywhere">
        {title}
      </p>
      {lines.map(([icon, text]) => text && (
        <p key={icon} className="flex items-center gap-1.5 text-muted-foreground">
          <Icon name={icon} className="size-3.5" />
          <bdi className="truncate">{text}</bdi>
        </p>
      ))}
      {pull && (
        <p className="flex items-center gap-1.5 text-muted-foreground">
          <Icon name={lookOfPull(pull).icon} className={`size-3.5 ${lookOfPull(pull).color}`} />
          <span className="line-clamp-2">{describePull(pull, t)} · <bdi>{pull.title}</bdi></span>
        </p>
      )}
      {works.length > 0 && <LinkedWorkLines works={works} />}
      {recap && (
        <p dir="auto" className="mt-1 line-clamp-4 border-t pt-1.5">
          {recap}
        </p>
      )}
    </>
  )
}
