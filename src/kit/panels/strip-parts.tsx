import { type ComponentProps, type MouseEvent, type ReactNode, useId, useRef, useState } from 'react'
import { Button, type ButtonProps } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { useIsArmed } from '../../ui/deliberate-press'
import { Icon, type IconName } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { keepFocus } from '../../ui/keep-focus'
import { StripRow } from './strip-row'

export function StripButton({ className, ...props }: ButtonProps) {
  return (
    <Button
      variant="ghost"
      size="xs"
      className={mergeClassNames('mv-touch-target pointer-coarse:h-9 pointer-coarse:min-w-touch', className)}
      onMouseDown={keepFocus}
      {...props}
    />
  )
}

export function StripCloseButton(props: Omit<ComponentProps<typeof IconButton>, 'icon'>) {
  return (
    <IconButton
      icon="close"
      iconClassName="size-3.5"
      className="mv-touch-target size-6 pointer-coarse:h-9 pointer-coarse:w-touch"
      onMouseDown={keepFocus}
      {...props}
    />
  )
}

type UnaskedRowProps = ComponentProps<typeof StripRow> & {
  /** All rows of a list that scrolls. When one goes, others take its place, and the list is as high as before. */
  list?: string
}

/** For what comes by itself, and may slip under the pointer: a press that comes too soon was aimed at what stood there before. */
function useUnasked<Part extends HTMLElement>(list: string | undefined) {
  const ref = useRef<Part>(null)
  const isArmed = useIsArmed(ref, list)
  return {
    ref,
    'aria-disabled': !isArmed || undefined,
    // A key has no place that something could slip under.
    onClickCapture: (event: MouseEvent) => !isArmed && event.detail > 0 && event.stopPropagation(),
  }
}

export function UnaskedRow({ list, ...props }: UnaskedRowProps) {
  return <StripRow {...useUnasked<HTMLDivElement>(list)} {...props} />
}

export function UnaskedButton({ list, ...props }: ButtonProps & { list: string }) {
  return <StripButton {...useUnasked<HTMLButtonElement>(list)} className="enabled:aria-disabled:opacity-100" {...props} />
}

/** The look of a row's main part when it can be pressed. */
export const stripMainClasses =
  'mv-touch-target -ms-1.5 flex h-6 min-w-0 grow items-center gap-2 rounded-md px-1.5 text-start ' +
  'hover:bg-hover hover:text-foreground active:bg-active'

type StripListProps = {
  icon: IconName
  title: string
  hint?: ReactNode
  isOpen: boolean
  onToggle(): void
  action?: ReactNode
  children: ReactNode
}

/** A header that opens a list of rows. */
export function StripList({ icon, title, hint, isOpen, onToggle, action, children }: StripListProps) {
  const id = useId()
  return (
    <>
      <StripRow>
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={isOpen ? id : undefined}
          className={`${stripMainClasses} h-auto! min-h-6 py-0.5`}
          onMouseDown={keepFocus}
          onClick={onToggle}
        >
          <Icon name={icon} className="size-3.5" />
          <span className="line-clamp-2 tabular-nums">{title}</span>
          {hint && <span className="line-clamp-3 shrink-[9] text-meta">{hint}</span>}
          <Icon name={isOpen ? 'arrow-up-s' : 'arrow-down-s'} className="size-3.5" />
        </button>
        {action}
      </StripRow>
      {isOpen && (
        <div
          id={id}
          tabIndex={0}
          // In a low window it leaves room for what the agent asks above the composer.
          className="max-h-[clamp(5rem,100vh-28rem,10rem)] overflow-x-hidden overflow-y-auto -outline-offset-2"
        >
          {children}
        </div>
      )}
    </>
  )
}

/** Runs one action at a time; `onFailure` gets what it rejects with. */
export function useStripAction(onFailure: (error: unknown) => void): [isBusy: boolean, run: (action: () => Promise<unknown>) => void] {
  const [isBusy, setBusy] = useState(false)
  const isRunning = useRef(false)
  function run(action: () => Promise<unknown>): void {
    if (isRunning.current) return
    isRunning.current = true
    setBusy(true)
    void action()
      .catch(onFailure)
      .finally(() => {
        isRunning.current = false
        setBusy(false)
      })
  }
  return [isBusy, run]
}
