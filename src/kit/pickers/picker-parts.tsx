import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import type { SelectedModel } from '../../config/directory-config'
import { getModelLabelOrFallback } from '../../config/models/model-labels'
import type { ProviderRecord } from '../../config/models/provider-records'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { isAutoModel } from '../../contract/auto-model'
import { buttonClassNames } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { keepFocus } from '../../ui/keep-focus'
import { ProviderLogo } from '../../ui/icons/provider-logo'
import { Spinner } from '../../ui/spinner'

/** Of the controls under the prompt. */
export const controlClasses = buttonClassNames(
  'ghost',
  'sm',
  'min-w-0 shrink px-2 font-normal pointer-coarse:h-9 pointer-coarse:min-w-touch max-sm:gap-1 max-sm:px-1 @max-[22rem]/footer:px-1',
)
/** Of those in a form. */
export const fieldClasses = buttonClassNames('outline', 'default', 'min-w-0 shrink justify-start px-2.5 font-normal pointer-coarse:h-touch')

/** Of the popover around a list of models. It opens at once, as menus do. */
export const modelPopoverClasses = 'flex w-95 flex-col overflow-hidden p-0 transition-none'

export function modelLabel(providers: readonly ProviderRecord[], { providerId, modelId }: SelectedModel, t: Translate): string {
  if (isAutoModel(providerId, modelId)) return t('chat.modelControls.autoModel')
  return getModelLabelOrFallback(
    providers.find(({ id }) => id === providerId),
    modelId,
    modelId,
  )
}

/** The provider's logo, or a plain sign where there is none. */
export function ModelIcon({ providerId, modelId = '' }: Partial<SelectedModel>) {
  if (isAutoModel(providerId, modelId)) return <Icon name="morvalen" className="size-3.5" />
  return (
    <span aria-hidden="true" className="flex size-3.5 shrink-0 *:not-first:hidden">
      {providerId && <ProviderLogo providerId={providerId} alt="" className="size-3.5 opacity-75" />}
      <Icon name="pencil-ai" className="size-3.5" />
    </span>
  )
}

/** In a trigger, while there is nothing to choose from. */
export function CatalogStatus({ isUnavailable }: { isUnavailable: boolean }) {
  const { t } = useI18n()
  return (
    <>
      {isUnavailable ? <Icon name="error-warning" className="size-3.5" /> : <Spinner className="size-3.5" />}
      <span className="truncate">{t(isUnavailable ? 'common.unavailable' : 'common.loading')}</span>
    </>
  )
}

type FavoriteStarButtonProps = ComponentProps<'button'> & {
  favorite: boolean
  label: string
  /** A choice of a list has no buttons of its own: it is for the pointer there, and the list's keys do the same. */
  isInOption?: boolean
  onToggle(): void
}

/** Presses on the star neither reach the row nor move the focus. */
export function FavoriteStarButton({ favorite, label, isInOption = false, onToggle, className, ...props }: FavoriteStarButtonProps) {
  const common = {
    'data-favorite': favorite || undefined,
    title: label,
    className: mergeClassNames(
      'grid size-6 shrink-0 place-items-center rounded-sm text-muted-foreground',
      'hover:bg-hover active:bg-active data-favorite:text-primary',
      className,
    ),
    onMouseDown: keepFocus,
    onClick(event: MouseEvent) {
      event.stopPropagation()
      onToggle()
    },
  }
  const star = <Icon name={favorite ? 'star-fill' : 'star'} className="size-3.5" />
  if (isInOption)
    return (
      <span aria-hidden="true" {...common}>
        {star}
      </span>
    )
  return (
    <button type="button" aria-pressed={favorite} aria-label={label} {...common} {...props}>
      {star}
    </button>
  )
}

/** A choice in a sheet, with room for a finger. `after` holds further buttons. */
export function SheetRow({ isChosen, after, children, ...props }: ComponentProps<'button'> & { isChosen?: boolean; after?: ReactNode }) {
  return (
    <div className="flex items-center">
      <button
        type="button"
        aria-current={isChosen || undefined}
        className={mergeClassNames(
          'flex min-h-touch min-w-0 flex-1 items-center gap-2 rounded-lg px-2 py-1.5 text-start text-ui',
          'hover:bg-hover active:bg-active',
        )}
        {...props}
      >
        {children}
        {isChosen && <Icon name="check" className="ms-auto text-primary" />}
      </button>
      {after}
    </div>
  )
}
