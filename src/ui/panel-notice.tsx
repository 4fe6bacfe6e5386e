import { useLayoutEffect, useRef, type ReactNode } from 'react'
import { mergeClassNames } from './class-names'
import { Icon, type IconName } from './icons/icon'
import { keepWriterInPanel } from './keep-focus'
import { recoverFocus } from './row-focus'

// On a coloured ground the usual hairlines, also those of buttons, can't be seen.
const tones = {
  information: { look: '', icon: 'information', color: 'text-muted-foreground' },
  warning: { look: 'bg-warning-background [--interactive-border:var(--status-warning-border)]', icon: 'alert', color: 'text-warning' },
  failure: { look: 'bg-error-background [--interactive-border:var(--status-error-border)]', icon: 'error-warning', color: 'text-error' },
} as const satisfies Record<string, { look: string; icon: IconName; color: string }>

type PanelNoticeProps = {
  tone?: keyof typeof tones
  icon?: ReactNode
  title?: ReactNode
  /** Buttons: what to do about it. */
  actions?: ReactNode
  role?: 'alert' | 'status'
  /** Left out: above what it is about. */
  side?: 'top' | 'bottom'
  children?: ReactNode
}

/** A strip along the edge of a panel that says what is the matter with what it shows, and what to do. */
export function PanelNotice({ tone = 'information', icon, title, actions, role, side = 'top', children }: PanelNoticeProps) {
  const { look, icon: usualIcon, color } = tones[tone]
  const notice = useRef<HTMLDivElement>(null)
  const hadFocus = useRef(false)
  useLayoutEffect(() => {
    const panel = notice.current!.closest<HTMLElement>('[tabindex="-1"]')
    // Once it is gone the keys go on in the panel. On a button another Enter would do something unmeant.
    return () => void (hadFocus.current && recoverFocus(() => panel))
  }, [])
  return (
    <div
      ref={notice}
      role={role}
      onFocus={() => (hadFocus.current = true)}
      // A button that is disabled meanwhile loses the focus to nobody, or to what is asked first.
      onBlur={({ relatedTarget }) => (hadFocus.current &&= relatedTarget === null || relatedTarget.closest('[role="dialog"]') !== null)}
      className={mergeClassNames(
        'flex min-h-9 shrink-0 flex-wrap items-center gap-x-3 gap-y-1.5 px-3 py-1.5',
        side === 'top' ? 'border-b' : 'border-t',
        look,
      )}
    >
      <div className="flex min-w-48 flex-1 gap-2">
        <span className={`flex h-[1.5em] shrink-0 items-center ${color}`}>{icon ?? <Icon name={usualIcon} className="size-3.5" />}</span>
        <div className="min-w-0 flex-1 wrap-anywhere">
          {title && <p className="font-medium">{title}</p>}
          {children && <div className={title ? 'text-meta text-muted-foreground' : undefined}>{children}</div>}
        </div>
      </div>
      {actions && (
        <div className="mv-touch-buttons flex flex-wrap items-center gap-1.5" onMouseDown={keepWriterInPanel}>
          {actions}
        </div>
      )}
    </div>
  )
}
