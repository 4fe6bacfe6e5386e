import { useI18n } from '../../i18n/i18n-provider'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'

const looks = {
  running: {
    labelKey: 'sessions.sidebar.session.status.running',
    className: 'size-3 border-2 border-primary border-t-transparent -rotate-45',
  },
  /** The run stands still until the user answers. It looks like the question itself. */
  asking: { labelKey: 'sessions.sidebar.session.status.asking', className: '' },
  unread: { labelKey: 'sessions.sidebar.session.status.unread', className: 'size-2 bg-primary' },
  failed: { labelKey: 'sessions.sidebar.session.status.failed', className: 'size-2 bg-error' },
} as const

export type SessionActivityMark = keyof typeof looks

type SessionActivityIndicatorProps = {
  state: SessionActivityMark
  className?: string
  /** Says its name in a tooltip of ours instead of the browser's. */
  tooltip?: boolean
}

/** A ring for a session at work, a question mark for one that waits, a dot for one that has something to read. */
export function SessionActivityIndicator({ state, className, tooltip = false }: SessionActivityIndicatorProps) {
  const { t } = useI18n()
  const isAnimated = useSessionDisplayModeStore((display) => display.animatedActivityIndicators)
  const label = t(looks[state].labelKey)
  const mark = (
    <span
      role="img"
      aria-label={label}
      title={tooltip ? undefined : label}
      data-session-activity-indicator={state}
      className={mergeClassNames('grid size-3.5 shrink-0 place-items-center', className)}
    >
      {state === 'asking' ? (
        <Icon name="question" className="size-3.5 text-warning" />
      ) : (
        <span
          className={mergeClassNames(
            'rounded-full forced-colors:outline',
            looks[state].className,
            state === 'running' && isAnimated && 'animate-spin',
          )}
        />
      )}
    </span>
  )
  if (!tooltip) return mark
  return (
    <Tooltip>
      <TooltipTrigger asChild>{mark}</TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
