/*
 * Builds the headings, rows, notes, bars and buttons from which a section of the panel is put
 * together. Nearly all of it is plain markup that draws what its props say. Only two things come
 * from elsewhere: whether a collapsible section is open, which lives in the UI store under the
 * section's id, and the tick that renews a running time.
 */
import { useId, type ReactNode } from 'react'
import { formatStopwatch } from '../../sessions/lists/time-labels'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { EntryIcon } from '../../ui/icons/entry-icon'
import { Icon, type IconName } from '../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { useSecondTick } from '../../ui/use-ticker'

// What all sections of the panel are made of.

const tones = {
  default: '',
  muted: 'text-muted-foreground',
  info: 'text-info',
  success: 'text-success',
  warning: 'text-warning',
  error: 'text-error',
}

export type Tone = keyof typeof tones

/**
 * `bdi` keeps a text of the other writing direction, such as a name or a path, from reordering
 * what stands around it.
 */
export function WorkStatusText({ tone = 'default', children }: { tone?: Tone; children: ReactNode }) {
  return <bdi className={tones[tone]}>{children}</bdi>
}

const headingClasses = 'flex h-7 items-center gap-1.5 px-2 text-meta'

type SectionProps = {
  title: string
  /** What the section is about, a name for instance. */
  subject?: string
  children: ReactNode
}

/** `tools`: at the end of the heading. */
export function WorkStatusSection({ title, subject, tools, children }: SectionProps & { tools?: ReactNode }) {
  // Names the section after its heading. An id made by hand could occur twice on a page.
  const id = useId()
  return (
    <section aria-labelledby={id}>
      <div data-work-status-heading="" className={headingClasses}>
        <h3 id={id} className="shrink-0 font-medium">
          {title}
        </h3>
        {subject && <bdi className="truncate text-muted-foreground">{subject}</bdi>}
        {tools && <span className="ms-auto flex shrink-0">{tools}</span>}
      </div>
      {children}
    </section>
  )
}

type CollapsibleSectionProps = SectionProps & {
  /** The section stays as the user left it, under this name. */
  id: string
  icon: IconName
  iconSrc?: string
  /**
   * Lies inside the button that opens the section, so it can't hold controls of its own. These go
   * into `control`, which is placed beside the button.
   */
  summary?: ReactNode
  /** At the end of the heading. */
  control?: ReactNode
  isOpenAtFirst?: boolean
}

/**
 * The children are rendered only while the section is open, so state they hold themselves is gone
 * after closing. The section is named by `title` directly, because its heading contains the
 * summary, too, and a name taken from there would change with it.
 */
export function CollapsibleWorkStatusSection({
  id,
  icon,
  iconSrc,
  title,
  summary,
  control,
  isOpenAtFirst = false,
  children,
}: CollapsibleSectionProps) {
  const isOpen = useIsSectionOpen(id, isOpenAtFirst)
  return (
    <section aria-label={title} data-work-status-section={id}>
      <div data-work-status-heading="" className="flex items-center">
        <h3 className="min-w-0 grow">
          <button
            type="button"
            aria-expanded={isOpen}
            className={`${headingClasses} w-full rounded-md text-start hover:bg-hover active:bg-active pointer-coarse:h-touch`}
            onClick={() => useUIStore.getState().setWorkStatusSectionExpanded(id, !isOpen)}
          >
            <EntryIcon className="size-3.5 text-muted-foreground" {...{ icon, iconSrc }} />
            <span className={control ? 'truncate font-medium' : 'shrink-0 font-medium'}>{title}</span>
            <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="size-3.5 text-muted-foreground" />
            {summary && (
              <span className="ms-auto truncate text-muted-foreground tabular-nums">
                <bdi>{summary}</bdi>
              </span>
            )}
          </button>
        </h3>
        {control}
      </div>
      {isOpen && children}
    </section>
  )
}

/**
 * What the user chose wins over `isOpenAtFirst`, even when it is `false`, hence `??`. A section
 * open at first has no entry and gives true; a click stores false, and false it stays.
 */
export function useIsSectionOpen(id: string, isOpenAtFirst: boolean): boolean {
  return useUIStore((state) => state.workStatusExpandedSections[id] ?? isOpenAtFirst)
}

type RowProps = {
  icon?: IconName
  iconTone?: Tone
  /** A control in the place of the icon. */
  leading?: ReactNode
  label: ReactNode
  /**
   * Left out only when undefined: a 0 is shown.
   */
  value?: ReactNode
  isMuted?: boolean
  tooltip?: ReactNode
  /** Makes the whole row one button, called `actionLabel`. Controls in it need the class `relative` to stay above that. */
  onClick?: () => void
  /**
   * The button over the row is empty, so this is the only name a screen reader has for it. Give it
   * whenever `onClick` is given.
   */
  actionLabel?: string
}

/**
 * The button is laid over the row as a sibling of its content instead of around it, since a button
 * must not contain other buttons. Being positioned, it covers whatever in the row is not.
 * `leading` replaces the icon, and without a tooltip the row is returned bare. With `onClick` the
 * row needs no tab stop of its own, as its button can already be focused.
 */
export function WorkStatusRow(props: RowProps) {
  const { icon, iconTone = 'muted', leading, label, value, isMuted = false, tooltip, onClick, actionLabel } = props
  const row = (
    <div
      // The keyboard finds out what the tooltip says, too.
      tabIndex={tooltip && !onClick ? 0 : undefined}
      className={mergeClassNames(
        'relative flex min-h-7 items-center gap-2 rounded-md px-2 text-ui',
        (onClick || leading) && 'pointer-coarse:min-h-touch',
      )}
    >
      {onClick && (
        <button
          type="button"
          aria-label={actionLabel}
          className="absolute inset-0 rounded-md hover:bg-hover active:bg-active"
          onClick={onClick}
        />
      )}
      {leading ?? (icon && <Icon name={icon} className={mergeClassNames('size-3.5', tones[iconTone])} />)}
      <bdi className={mergeClassNames('min-w-0 grow truncate', isMuted && 'text-muted-foreground')}>{label}</bdi>
      {value !== undefined && <span className="flex shrink-0 items-center gap-1.5 tabular-nums">{value}</span>}
    </div>
  )
  if (!tooltip) return row
  return (
    <Tooltip delayDuration={750}>
      <TooltipTrigger asChild>{row}</TooltipTrigger>
      <TooltipContent side="left" sideOffset={4} className="max-w-80 wrap-anywhere">
        {tooltip}
      </TooltipContent>
    </Tooltip>
  )
}

/**
 * `since` is subtracted from the tick, so it must be a time of the same clock and unit.
 */
export function RunningTime({ since }: { since: number }) {
  return <WorkStatusText tone="info">{formatStopwatch(useSecondTick(true) - since)}</WorkStatusText>
}

/** A line of small print below a row. */
export function WorkStatusNote({ children }: { children: ReactNode }) {
  return <p className="px-2 pb-1 text-meta text-muted-foreground">{children}</p>
}

/**
 * Tailwind finds class names by searching the source text, so they are written out whole here. One
 * pieced together as `bg-${tone}` could end up without a style.
 */
const barTones = { success: 'bg-success', warning: 'bg-warning', error: 'bg-error' }

/**
 * `percent` may lie outside its range: 130 fills the bar and -5 leaves it empty.
 */
export function WorkStatusProgressBar({ percent, tone }: { percent: number; tone: keyof typeof barTones }) {
  return (
    <div className="mx-2 mb-1.5 h-1 overflow-hidden rounded-full bg-border">
      <div className={`h-full rounded-full ${barTones[tone]}`} style={{ width: `${Math.min(100, Math.max(0, percent))}%` }} />
    </div>
  )
}

/**
 * Only these tones have a background to press on, so the button accepts no other `Tone`.
 */
const pillTones = {
  warning: 'bg-warning-background text-warning hover:bg-warning-border',
  error: 'bg-error-background text-error hover:bg-error-border',
}

type PillButtonProps = { tone: keyof typeof pillTones; isDisabled?: boolean; onClick: () => void; children: ReactNode }

/**
 * The class `relative` keeps it above the button that covers a `WorkStatusRow` with `onClick`, so
 * that it gets its own presses there.
 */
export function WorkStatusPillButton({ tone, isDisabled = false, onClick, children }: PillButtonProps) {
  return (
    <button
      type="button"
      disabled={isDisabled}
      className={`relative h-5 rounded-sm px-1.5 text-micro font-medium disabled:opacity-50 pointer-coarse:h-7 ${pillTones[tone]}`}
      onClick={onClick}
    >
      {children}
    </button>
  )
}
