import { useEffect, useEffectEvent, useLayoutEffect, useRef, type ComponentProps, type KeyboardEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../../ui/class-names'
import { enterOverlayStack } from '../../ui/dialogs/overlay-stack'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { recoverFocus, type FindFocus } from '../../ui/row-focus'
import { selectText } from '../../ui/select-text'

/** Escape cancels. The keys that a row or a strip has a use for stay in the field; shortcuts go on. */
function handleRenameKeyDown(event: KeyboardEvent, cancel: () => void): void {
  if (!event.ctrlKey && !event.metaKey) event.stopPropagation()
  if (event.key !== 'Escape' || isImeComposing(event)) return
  event.preventDefault()
  cancel()
}

type RenameFieldProps = Omit<ComponentProps<'form'>, 'name'> & {
  name: string
  /** Names the field, and stands in it while it is empty. */
  label: string
  /** Only for a name that is another one and not blank. */
  onRename(name: string): void
  onClose(): void
  /** Where the focus goes when the field closes with it. */
  findFocus: FindFocus
}

/** Takes the place of a name while it is edited, until Enter or a press anywhere else. Unless it is cancelled, it saves when it goes. */
export function RenameField({ name, label, onRename, onClose, findFocus, className, ...props }: RenameFieldProps) {
  const { t } = useI18n()
  const formRef = useRef<HTMLFormElement>(null)
  const inputRef = useRef<HTMLInputElement>(null)
  // The name may change meanwhile: a field that nobody typed in must not bring the former one back.
  const firstName = useRef(name)

  const cancel = () => {
    // No blank name is saved.
    if (inputRef.current) inputRef.current.value = ''
    onClose()
  }
  const goBack = useEffectEvent(cancel)
  // A phone's way back is its Escape. It covers nothing that would have to be seen.
  useEffect(() => enterOverlayStack(() => goBack(), false), [])
  const closeFromOutside = useEffectEvent(({ target }: Event) => {
    if (!(target instanceof Node && formRef.current?.contains(target))) onClose()
  })
  useEffect(() => {
    const listener = (event: Event) => closeFromOutside(event)
    document.addEventListener('pointerdown', listener, true)
    return () => document.removeEventListener('pointerdown', listener, true)
  }, [])

  const save = useEffectEvent((typed: string) => {
    if (typed && typed !== firstName.current) onRename(typed)
  })
  const handOnFocus = useEffectEvent(() => recoverFocus(findFocus))
  useLayoutEffect(() => {
    const [form, input] = [formRef.current, inputRef.current]
    input?.focus()
    return () => {
      if (input) save(input.value.trim())
      if (form?.contains(document.activeElement)) handOnFocus()
    }
  }, [])

  const keepInside = (event: { stopPropagation(): void }) => event.stopPropagation()
  return (
    <form
      ref={formRef}
      className={mergeClassNames('flex min-w-0 grow items-center', className)}
      onSubmit={(event) => {
        event.preventDefault()
        onClose()
      }}
      onKeyDown={(event) => handleRenameKeyDown(event, cancel)}
      onPointerDown={keepInside}
      onClick={keepInside}
      onDoubleClick={keepInside}
      onContextMenu={keepInside}
      {...props}
    >
      <input
        ref={inputRef}
        dir="auto"
        defaultValue={name}
        enterKeyHint="done"
        aria-label={label}
        placeholder={label}
        onFocus={selectText}
        className="-ms-1.5 me-1 h-6 pointer-coarse:h-8 w-0 grow rounded-sm bg-background px-1.5 text-foreground outline-1 outline-offset-0 outline-focus"
      />
      <IconButton type="submit" icon="check" label={t('sessions.sidebar.session.rename.save')} className="mv-row-action" />
      <IconButton icon="close" label={t('sessions.sidebar.session.rename.cancel')} className="mv-row-action" onClick={cancel} />
    </form>
  )
}
