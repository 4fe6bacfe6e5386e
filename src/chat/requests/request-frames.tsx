import { useIsPresent } from 'motion/react'
import { type ComponentProps, type FocusEvent, type ReactNode, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useChatActions, useChatScope } from '../../sessions/chat-scope'
import { composerFieldSelector, focusComposerField } from '../../shell/composer-fields'
import { useUIStore } from '../../shell/ui-store'
import { useSessionRecordSelector } from '../../sync/sync-hooks'
import { ScopeChip } from '../../ui/badges'
import { mergeClassNames } from '../../ui/class-names'
import { focusForKeys, isPointerAtWork } from '../../ui/finger-at-work'
import { Icon, type IconName } from '../../ui/icons/icon'
import { ScrollShadow } from '../../ui/scrolling/scroll-shadow'
import { showTab } from '../../ui/tabs/sortable-tab-item'
import { isTextEntryTarget } from '../../ui/text-entry'
import { ComposerFloatingPanel } from '../../kit/panels/floating-panel'
import { isHalfWritten, keepHalfWritten } from './half-written'

// What permission requests and forms have around them, in the dock and in the transcript.

type RequestCardProps = Omit<ComponentProps<'section'>, 'title'> & { icon: IconName; title: string; sessionId: string; aside?: ReactNode }

export function RequestCard({ icon, title, sessionId, aside, children, ...props }: RequestCardProps) {
  return (
    <section
      role="group"
      aria-label={title}
      tabIndex={-1}
      className="rounded-xl border border-border-strong bg-elevated outline-none"
      onMouseDown={keepHalfWritten}
      {...props}
    >
      <div className="flex min-h-10 items-center gap-2 ps-3 pe-1.5">
        <RequestTitle icon={icon} title={title} sessionId={sessionId} />
        <span className="grow" />
        {aside}
      </div>
      {children}
    </section>
  )
}

export function RequestTitle({ icon, title, sessionId }: { icon: IconName; title: string; sessionId: string }) {
  const { t } = useI18n()
  const chat = useChatScope()
  const hasParent = useSessionRecordSelector(sessionId, null, (session) => Boolean(session?.parentID))
  return (
    <>
      <Icon name={icon} className="text-warning" />
      <bdi className="min-w-0 font-medium wrap-anywhere">{title}</bdi>
      {hasParent && sessionId !== chat.sessionId && <ScopeChip>{t('chat.questionCard.fromSubagent')}</ScopeChip>}
    </>
  )
}

/** Screen readers tell of a request without the focus leaving what the user is typing. */
export function Announcement({ children }: { children: string }) {
  return (
    <span role="alert" className="sr-only">
      {children}
    </span>
  )
}

type DockPanelProps = ComponentProps<typeof ComposerFloatingPanel> & {
  /** Its answer is on its way, at least. Where somebody else has answered, the rest of what is being written here is no message. */
  isAnswered?: boolean
}

/**
 * A panel of the dock. When it goes with the focus in it, the text that was being written gets that, or else the composer. Whoever has
 * answered by mouse writes on in a file or the like before.
 */
export function DockPanel({ isAnswered = true, ...props }: DockPanelProps) {
  const { focusInput } = useChatActions()
  const isPresent = useIsPresent()
  const panel = useRef<Element>(null)
  const writtenText = useRef<HTMLElement>(null)
  const noteFocus = ({ currentTarget, relatedTarget }: FocusEvent) => {
    panel.current = currentTarget
    if (!(relatedTarget instanceof HTMLElement) || currentTarget.contains(relatedTarget)) return
    writtenText.current = isHalfWritten(relatedTarget) ? relatedTarget : null
  }
  const giveFocus = () => {
    focusComposerField(writtenText.current)
    // It may be hidden by now.
    if (document.activeElement !== writtenText.current) focusInput()
  }
  const handOver = useEffectEvent(() => {
    // After a key one more Enter would send a half-written message or command. To a message typing leads back by itself.
    if (isPresent && (!isPointerAtWork() || (writtenText.current?.matches(composerFieldSelector) ?? true))) return
    const hasFocus = panel.current?.contains(document.activeElement)
    if (!isAnswered && isTextEntryTarget(document.activeElement)) return
    if (hasFocus && !useUIStore.getState().isMobile) requestAnimationFrame(() => focusForKeys({ focus: giveFocus }))
  })
  useLayoutEffect(() => {
    if (!isPresent || isAnswered) handOver()
  }, [isPresent, isAnswered])
  return (
    <ComposerFloatingPanel role="dialog" tabIndex={-1} data-request-dock="" onFocus={noteFocus} onMouseDown={keepHalfWritten} {...props} />
  )
}

/** What belongs to one request. When it goes, the focus stays in the panel but on no button of the next request. */
export function RequestContent(props: Omit<ComponentProps<'div'>, 'className'>) {
  const ref = useRef<HTMLDivElement>(null)
  const hasPanel = useRef(true)
  const isPresent = useIsPresent()
  useLayoutEffect(() => {
    hasPanel.current = isPresent
  }, [isPresent])
  useLayoutEffect(() => {
    const content = ref.current
    return () => {
      if (hasPanel.current && content?.contains(document.activeElement)) content.closest<HTMLElement>('[data-request-dock]')?.focus()
    }
  }, [])
  // As a box of its own it could become lower than what is in it, which would then lie below the buttons.
  return <div ref={ref} className="contents" {...props} />
}

type AnswerRowProps = { refusals: ReactNode; className?: string; children: ReactNode }

/**
 * What refuses has its column at the start, and what agrees the one at the end, also on a phone: whatever moves a request up or
 * down below a finger, a press never does the opposite of what it was aimed at.
 */
export function AnswerRow({ refusals, className, children }: AnswerRowProps) {
  return (
    <div data-answers="" className={mergeClassNames('@container flex items-end justify-between gap-2', className)}>
      <div className="flex shrink-0 gap-2 self-stretch @max-md:flex-col @max-md:justify-end @max-md:*:only:grow">{refusals}</div>
      {/* Below each other where the text is so large that the words of the narrower one would break within, or lie over what refuses. */}
      <div className="flex min-w-0 justify-end gap-2 @max-[19rem]:flex-col @max-[19rem]:items-end">{children}</div>
    </div>
  )
}

type DockToggleProps = { collapsed: boolean; label: string; onToggle(): void; children: ReactNode }

export function DockToggle({ collapsed, label, onToggle, children }: DockToggleProps) {
  return (
    <button
      type="button"
      aria-expanded={!collapsed}
      aria-label={label}
      className={mergeClassNames(
        'mv-touch-target flex min-h-7 min-w-0 items-center gap-2 rounded-md px-1.5 text-start hover:bg-hover active:bg-active',
        collapsed && 'grow',
      )}
      onClick={onToggle}
    >
      {children}
      <Icon name={collapsed ? 'arrow-up-s' : 'arrow-down-s'} className="text-muted-foreground" />
    </button>
  )
}

/** What stands behind the toggle. */
export function DockAside({ children }: { children: ReactNode }) {
  return <div className="flex min-w-0 grow items-center gap-x-1">{children}</div>
}

export function DockProgress({ current, total }: { current: number; total: number }) {
  const { t } = useI18n()
  if (total < 2) return null
  return <bdi className="shrink-0 text-meta text-muted-foreground tabular-nums">{t('chat.formDock.progress', { current, total })}</bdi>
}

type StepDotsProps = { steps: readonly { label: string }[]; current: number; onSelect(index: number): void }

export function StepDots({ steps, current, onSelect }: StepDotsProps) {
  const { direction } = useI18n()
  const listRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => showTab(listRef.current, String(current)), [current])
  if (steps.length < 2) return null
  const moves: Record<string, number> = direction === 'rtl' ? { ArrowLeft: 1, ArrowRight: -1 } : { ArrowLeft: -1, ArrowRight: 1 }
  return (
    // Large enough for fingers they may find too little room, and scroll.
    <ScrollShadow
      ref={listRef}
      orientation="horizontal"
      size={24}
      role="tablist"
      className="flex min-w-0 flex-wrap pointer-coarse:flex-nowrap pointer-coarse:overflow-x-auto"
    >
      {steps.map(({ label }, index) => (
        <button
          key={index}
          type="button"
          role="tab"
          data-sortable-tab-id={index}
          aria-selected={index === current}
          aria-label={label}
          title={label}
          tabIndex={index === current ? 0 : -1}
          className="grid size-6 shrink-0 place-items-center rounded-md hover:bg-hover active:bg-active pointer-coarse:size-touch"
          onClick={() => onSelect(index)}
          onKeyDown={({ key, currentTarget }) => {
            const move = moves[key]
            if (!move) return
            const next = (index + move + steps.length) % steps.length
            currentTarget.parentElement?.querySelectorAll('button')[next]?.focus()
            onSelect(next)
          }}
        >
          <span className={`size-2 rounded-full ${index === current ? 'bg-primary' : 'bg-foreground/15'}`} />
        </button>
      ))}
    </ScrollShadow>
  )
}

/** Scrolls where the room above the composer is too small for it, unless the whole panel does (`panelColumnClasses`). */
export function DockBody({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div
      role="group"
      aria-label={label}
      tabIndex={0}
      className="max-h-[50vh] min-h-16 overflow-y-auto px-3 -outline-offset-2 @max-[13rem]:max-h-none @max-[13rem]:shrink-0 [@media(max-height:26rem)]:max-h-none [@media(max-height:26rem)]:shrink-0"
    >
      {children}
    </div>
  )
}
