/*
 * Draws one field of a form with its title, description, control and problem, for the card that
 * shows all fields and for the dock that shows one at a time. It holds no answers itself: the
 * state comes from `control.values`, and a change goes back as a patch through `updateValue`. The
 * field's type picks the control. Choices with an own answer get the text area as a child of the
 * list, so that typing and choosing stay one group for the keyboard.
 */
import type { FormExternalField, FormMultiselectField, FormStringField } from '@opencode/client'
import { type ComponentProps, type KeyboardEvent, type MouseEvent, type ReactNode, useId, useRef } from 'react'
import { flushSync } from 'react-dom'
import { useI18n } from '../../../i18n/i18n-provider'
import { StatusBadge } from '../../../ui/badges'
import { mergeClassNames } from '../../../ui/class-names'
import { openExternalLink } from '../../../ui/external-link'
import { growWithText } from '../../../ui/grow-with-text'
import { Icon } from '../../../ui/icons/icon'
import { Input } from '../../../ui/input'
import { FormMarkdown } from '../../messages/parts/form-markdown'
import { findFieldProblem } from './field-checks'
import { fieldTitle, finiteNumber, type FormField, type FormFieldState, readOptionLabel, stateOf } from './form-fields'
import type { FormControl } from './use-form'

/** What a field needs of the form that it stands in. */
export type FieldControl = Pick<FormControl, 'values' | 'showsErrors' | 'isSending' | 'updateValue'>

/**
 * `useId` gives the ids that tie title, description and problem to the control, so that the same
 * form may stand on the page twice without its ids clashing.
 */
export function FormFieldInput({ field, control }: { field: FormField; control: FieldControl }) {
  const { t } = useI18n()
  const id = useId()
  const state = stateOf(control.values, field.key)
  // The problem is worked out anew at each render, so once errors show, the message goes away with
  // the keystroke that mends the answer.
  const problem = control.showsErrors ? findFieldProblem(field, control.values) : null
  // A link and a yes-or-no field can't be left unanswered, so they are marked neither as required
  // nor as optional.
  const takesAnswer = field.type !== 'external' && field.type !== 'boolean'
  const isRequired = takesAnswer && field.required
  const update = (patch: Partial<FormFieldState>) => control.updateValue(field.key, patch)
  // These props serve the number input and the text area alike, as both keep what was typed in
  // `text`.
  const typed = {
    value: state.text,
    readOnly: control.isSending,
    'aria-labelledby': `${id}-title`,
    'aria-describedby': `${id}-description ${id}-problem`,
    'aria-required': isRequired,
    'aria-invalid': problem !== null,
    // The raw text is kept, also for numbers. A half-typed or wrong number thus stays as the user
    // wrote it, and is only read as a number when the answer is.
    onChange: ({ target }: { target: { value: string } }) => update({ text: target.value }),
  }

  function renderControl(): ReactNode {
    switch (field.type) {
      case 'external':
        return <ExternalAddress field={field} />
      case 'boolean':
        return (
          <Choice type="checkbox" checked={state.boolean} onChange={() => update({ boolean: !state.boolean })}>
            {t('chat.formCard.yes')}
          </Choice>
        )
      case 'number':
      case 'integer': {
        const isWhole = field.type === 'integer'
        // `finiteNumber` keeps a limit such as "Infinity" out of `min` and `max`. A step of "any"
        // lets the browser accept fractions, where its default of 1 would call 1.5 invalid.
        const range = { min: finiteNumber(field.minimum), max: finiteNumber(field.maximum), step: isWhole ? 1 : 'any' }
        return <Input type="number" inputMode={isWhole ? 'numeric' : 'decimal'} className="w-40" {...range} {...typed} />
      }
      default: {
        // The field's own placeholder is only for a plain text. Beside options, or when it is
        // empty, the general one stands in.
        const placeholder = (field.type === 'string' && !field.options?.length && field.placeholder) || t('chat.formCard.yourAnswer')
        const text = <AutoGrowTextarea placeholder={placeholder} {...typed} />
        // A text without options is just the text area. A multiselect always gets the list, even
        // an empty one, since its own answer may be the only choice.
        if (field.type === 'string' && !field.options?.length) return text
        return (
          <Options field={field} state={state} update={update}>
            {text}
          </Options>
        )
      }
    }
  }

  return (
    // Not `disabled`: a failed answer must find the focus where it was.
    <div
      role="group"
      aria-labelledby={`${id}-title`}
      aria-describedby={`${id}-description ${id}-problem`}
      aria-busy={control.isSending}
      className={mergeClassNames('flex flex-col gap-1.5 pb-1 wrap-anywhere', control.isSending && 'pointer-events-none opacity-60')}
    >
      <p className="flex items-baseline gap-2">
        <bdi id={`${id}-title`} className={mergeClassNames('font-medium', problem && 'text-error')}>
          {fieldTitle(field)}
        </bdi>
        {takesAnswer && !isRequired && <span className="shrink-0 text-meta text-muted-foreground">{t('chat.formCard.optional')}</span>}
      </p>
      {field.description && (
        <div id={`${id}-description`}>
          <FormMarkdown content={field.description} size="micro" />
        </div>
      )}
      {renderControl()}
      {problem && (
        <p id={`${id}-problem`} role="alert" className="text-meta text-error">
          {t(problem.key, { limit: problem.limit ?? '' })}
        </p>
      )}
    </div>
  )
}

/**
 * `props` come last, so a caller's `className` or `rows` would replace the ones here and not add
 * to them.
 */
function AutoGrowTextarea(props: ComponentProps<'textarea'>) {
  const classes =
    'field-sizing-content max-h-40 min-h-8 w-full scroll-my-2 resize-none rounded-md border bg-background px-2.5 py-1.5 ' +
    'hover:border-border-strong aria-invalid:border-error'
  return <textarea ref={growWithText} rows={1} className={classes} {...props} />
}

type OptionsProps = {
  field: FormStringField | FormMultiselectField
  state: FormFieldState
  update(patch: Partial<FormFieldState>): void
  /** Where the user's own answer is typed. */
  children: ReactNode
}

function Options({ field, state: { selected, custom }, update, children }: OptionsProps) {
  const { t } = useI18n()
  const name = useId()
  const list = useRef<HTMLDivElement>(null)
  // The type decides how the whole list behaves: radios replace one another and give up the own
  // answer, while checkboxes add up, and the own answer may stand beside them.
  const isMultiple = field.type === 'multiselect'
  const type = isMultiple ? 'checkbox' : 'radio'

  function choose(value: string): void {
    // The typed text is left in the state. With `custom` off it doesn't count as the answer, and
    // it is there again when the user returns to "other".
    if (!isMultiple) update({ selected: [value], custom: false })
    else update({ selected: selected.includes(value) ? selected.filter((one) => one !== value) : [...selected, value] })
  }

  function chooseOwn(): void {
    // The text area is only drawn while `custom` is on. Without `flushSync` the update would still
    // be pending in the next line, and there would be nothing to focus. When a checkbox is
    // unticked the text area is gone, and the query finds none.
    flushSync(() => update(isMultiple ? { custom: !custom } : { custom: true, selected: [] }))
    list.current?.querySelector('textarea')?.focus()
  }

  /** The arrows have led from the choices into the text, and lead back from its beginning. */
  function goBack(event: KeyboardEvent<HTMLElement>): void {
    // A `selectionEnd` of 0 means that the caret is at the very beginning with nothing selected;
    // anywhere else the arrow moves within the text. Checkboxes are left out, as arrows don't walk
    // through them.
    if (isMultiple || event.key !== 'ArrowUp' || (event.target as HTMLTextAreaElement).selectionEnd !== 0) return
    event.preventDefault()
    // The last input is the "other" radio itself, so the one before it is the last option: with A,
    // B and "other" this is B. The text area is no `input` and doesn't count.
    const before = [...(list.current?.querySelectorAll('input') ?? [])].at(-2)
    // The focus moves first, because the click turns `custom` off, which removes the text area
    // that has the focus.
    before?.focus()
    before?.click()
  }

  return (
    <div ref={list} className="flex flex-col gap-0.5">
      {field.options?.map(({ value, label, description }, index) => {
        const { text, isRecommended } = readOptionLabel(label)
        // In a single choice the own answer outranks an option that is still in `selected`, so the
        // option doesn't show as checked beside it.
        const checked = selected.includes(value) && (isMultiple || !custom)
        return (
          <Choice key={index} type={type} name={name} checked={checked} onChange={() => choose(value)}>
            <bdi>{text}</bdi>
            {isRecommended && (
              <>
                {' '}
                <StatusBadge className="ms-1">{t('chat.questionCard.recommended')}</StatusBadge>
              </>
            )}
            {description && <bdi className="block text-meta text-muted-foreground">{description}</bdi>}
          </Choice>
        )
      })}
      {(field.custom || custom) && (
        <Choice type={type} name={name} checked={custom} onChange={chooseOwn}>
          {t('chat.formCard.other')}
        </Choice>
      )}
      {custom && (
        <div className="mt-1" onKeyDown={goBack}>
          {children}
        </div>
      )}
    </div>
  )
}

/**
 * The look of one radio or checkbox with its label. The native input stays in place for keyboard
 * and screen readers; only its drawing is replaced, by a dot or a check that appears through
 * `peer-checked`. The input must therefore come before the mark in the markup.
 */
function Choice({ children, ...input }: ComponentProps<'input'>) {
  /** Left to itself Safari's engine focuses the choice last, and takes the focus from the text that the choice has brought. */
  function press(event: MouseEvent<HTMLLabelElement>): void {
    const { control } = event.currentTarget
    // The `click()` below bubbles up to this label once more, now with the input as its target.
    // Returning here ends that round, and also lets a direct press on the input do its normal
    // work.
    if (!control || event.target === control) return
    // Otherwise the label would pass the click on to the input by itself as well, and a checkbox
    // would be switched twice, back to where it was.
    event.preventDefault()
    control.focus()
    control.click()
  }

  return (
    <label
      onClick={press}
      className="-mx-1.5 flex items-start gap-2 rounded-md px-1.5 py-1.5 hover:bg-hover active:bg-active pointer-coarse:py-3"
    >
      <span className="mt-[3px] grid shrink-0 place-items-center text-primary-foreground *:col-start-1 *:row-start-1">
        <input
          className={mergeClassNames(
            'peer size-3.5 appearance-none border border-muted-foreground/60 checked:border-primary checked:bg-primary',
            input.type === 'radio' ? 'rounded-full' : 'rounded-sm',
          )}
          {...input}
        />
        {input.type === 'radio' ? (
          <span className="pointer-events-none invisible size-1.5 rounded-full bg-current peer-checked:visible" />
        ) : (
          <Icon name="check" className="pointer-events-none invisible size-[10px] peer-checked:visible" />
        )}
      </span>
      <span className="min-w-0">{children}</span>
    </label>
  )
}

/** The address stands there whole; only one of the web is a link. */
function ExternalAddress({ field: { url } }: { field: FormExternalField }) {
  const { t } = useI18n()
  return (
    <>
      <p dir="ltr" className="font-mono text-code text-muted-foreground">
        {url}
      </p>
      {/^(https?:\/\/|mailto:)/i.test(url) && (
        <a
          href={url}
          target="_blank"
          rel="noopener noreferrer"
          className="flex w-fit items-center gap-1.5 rounded-sm text-link underline-offset-4 hover:underline"
          onClick={(event) => {
            // The browser must not follow the link itself, or the address would open twice. The
            // `href` remains so that it is still a real link to the keyboard and to screen
            // readers.
            event.preventDefault()
            void openExternalLink(url)
          }}
        >
          <Icon name="external-link" className="size-3.5" />
          {t('chat.formCard.openLink')}
        </a>
      )}
    </>
  )
}
