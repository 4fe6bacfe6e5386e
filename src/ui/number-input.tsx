import { useState, type ComponentProps, type KeyboardEvent } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { useDeviceInfo } from '../runtime/platform'
import { mergeClassNames } from './class-names'
import { Icon, type IconName } from './icons/icon'
import { Input } from './input'
import { selectLater, selectText } from './select-text'

type NumberInputProps = Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'min' | 'max' | 'step' | 'type'> & {
  value?: number | null
  onValueChange: (value: number) => void
  min?: number
  max?: number
  step?: number
  /** Where the buttons start while there is no value. */
  fallbackValue?: number
  /** Makes the field one that may be empty. */
  onClear?: () => void
  emptyLabel?: string
  /** Takes what is typed only when the field is left or Enter is pressed, and lets nothing change it before. */
  deferExternalValueWhileFocused?: boolean
  containerClassName?: string
}

/** A number that can be typed, and changed with a button on either side. */
export function NumberInput(props: NumberInputProps) {
  const { value, onValueChange, min = -Infinity, max = Infinity, step = 1, fallbackValue, onClear, emptyLabel = '—', ...more } = props
  const {
    deferExternalValueWhileFocused: isDeferred = false,
    disabled = false,
    containerClassName,
    className,
    onFocus,
    onBlur,
    onKeyDown,
    ...inputProps
  } = more
  const { t } = useI18n()
  const { isMobile } = useDeviceInfo()

  const shown = value ?? null
  const [text, setText] = useState(writeNumber(shown))
  const [current, setCurrent] = useState(shown)
  const [knownValue, setKnownValue] = useState(shown)
  const [beforeStep, setBeforeStep] = useState(shown)
  const [isFocused, setFocused] = useState(false)
  if (shown !== knownValue) {
    setKnownValue(shown)
    setCurrent(shown)
    // What comes back from typing is no news: it would take the dot from "0.", and make the lowest number of the 3 in 30.
    if (shown !== current && !(isFocused && isDeferred)) setText(writeNumber(shown))
  }

  const start = current ?? fallbackValue ?? (Number.isFinite(min) ? min : 0)
  const commit = (number: number): number => {
    const fitting = fitNumber(number, { min, max, step })
    setCurrent(fitting)
    if (fitting !== shown) onValueChange(fitting)
    return fitting
  }
  const stepBy = (change: number) => {
    setBeforeStep(shown)
    setText(writeNumber(commit(start + change)))
  }
  const takeStepBack = () => {
    setCurrent(beforeStep)
    setText(writeNumber(beforeStep))
    if (beforeStep === null) onClear?.()
    else onValueChange(beforeStep)
  }

  const type = (typed: string) => {
    setText(typed)
    const number = readNumber(typed, step)
    if (typed.trim() === '') onClear?.()
    else if (number !== null && !isDeferred) commit(number)
  }
  const settle = () => {
    const number = readNumber(text, step)
    if (number !== null) setText(writeNumber(commit(number)))
    else if (text.trim() !== '' || !onClear) setText(writeNumber(shown))
  }
  const settleOnEnter = (event: KeyboardEvent<HTMLInputElement>) => {
    onKeyDown?.(event)
    if (event.key !== 'Enter' || event.defaultPrevented) return
    settle()
    selectLater(event.currentTarget)
  }

  return (
    <div
      className={mergeClassNames(
        'mv-field inline-flex h-8 w-fit items-stretch overflow-hidden rounded-md border border-border bg-elevated hover:border-border-strong',
        'has-[input:focus-visible]:border-focus dark:border-border-strong pointer-coarse:h-touch',
        disabled && 'pointer-events-none',
        containerClassName,
      )}
    >
      <StepButton
        icon="subtract"
        label={t('numberInput.actions.decreaseAria')}
        disabled={disabled || start <= min}
        onStep={() => stepBy(-step)}
        onTakeBack={takeStepBack}
      />
      {isMobile ? (
        <span aria-live="polite" className={mergeClassNames('flex w-16 items-center justify-center tabular-nums', className)}>
          {shown === null ? emptyLabel : writeNumber(shown)}
        </span>
      ) : (
        <Input
          inputMode="decimal"
          placeholder={emptyLabel}
          disabled={disabled}
          className={mergeClassNames(
            'h-auto w-16 rounded-none border-0 bg-transparent px-1 text-center tabular-nums outline-none',
            className,
          )}
          {...inputProps}
          value={text}
          onChange={(event) => type(event.target.value)}
          onKeyDown={settleOnEnter}
          onFocus={(event) => {
            setFocused(true)
            selectText(event)
            onFocus?.(event)
          }}
          onBlur={(event) => {
            setFocused(false)
            settle()
            onBlur?.(event)
          }}
        />
      )}
      <StepButton
        icon="add"
        label={t('numberInput.actions.increaseAria')}
        disabled={disabled || start >= max}
        onStep={() => stepBy(step)}
        onTakeBack={takeStepBack}
      />
    </div>
  )
}

type StepButtonProps = { icon: IconName; label: string; disabled: boolean; onStep: () => void; onTakeBack: () => void }

function StepButton({ icon, label, disabled, onStep, onTakeBack }: StepButtonProps) {
  const { isMobile } = useDeviceInfo()
  return (
    <button
      type="button"
      aria-label={label}
      disabled={disabled}
      className={
        'grid w-7 place-items-center text-muted-foreground outline-offset-[-2px] hover:bg-hover hover:text-foreground ' +
        'active:bg-active disabled:pointer-events-none disabled:opacity-40 pointer-coarse:w-touch'
      }
      // A finger that taps quickly should not have to wait for the browser to tell its taps from something else.
      onTouchStart={isMobile ? () => (swallowNextClick(), onStep()) : undefined}
      // The touch began to scroll the page.
      onPointerCancel={isMobile ? onTakeBack : undefined}
      onClick={onStep}
    >
      <Icon name={icon} className="size-3.5" />
    </button>
  )
}

const longestTouch = 700

/** The click that follows a touch would count it twice. */
function swallowNextClick(): void {
  const stop = new AbortController()
  const swallow = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
    stop.abort()
  }
  document.addEventListener('click', swallow, { capture: true, signal: stop.signal })
  setTimeout(() => stop.abort(), longestTouch)
}

function writeNumber(value: number | null): string {
  return value === null ? '' : String(value)
}

/** Dot and comma part decimals or thousands, as people write them in their country. Where `step` is whole, there are no decimals. */
export function readNumber(text: string, step: number): number | null {
  // Input methods of Chinese and Japanese write wide digits.
  const typed = text.normalize('NFKC')
  const number = Number(Number.isInteger(step) ? typed.replace(/[.,\s](?=\d{3}(?!\d))/g, '') : typed.replace(',', '.'))
  return typed.trim() !== '' && Number.isFinite(number) ? number : null
}

/** Moves a number into its limits and gives it as many decimals as the step has. Whole steps leave whole numbers alone. */
export function fitNumber(number: number, { min, max, step }: { min: number; max: number; step: number }): number {
  const decimals = String(step).split('.')[1]?.length ?? 0
  return Math.min(max, Math.max(min, Number(number.toFixed(decimals))))
}
