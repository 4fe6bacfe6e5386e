/*
 * Shows how hard the current model thinks and lets the user change it, in a dropdown menu or in a
 * sheet. With onOpenSheet the control is only a button that asks its parent to open the sheet,
 * whose open state the caller holds; without it the control keeps that state itself for the menu.
 * Both forms read the variants from the same ModelChoice and write through its pickModel, where
 * null stands for the default.
 */
import { type ReactNode, useState } from 'react'
import { formatVariantLabel } from '../../config/agent-labels'
import type { SelectedModel } from '../../config/directory-config'
import { useI18n } from '../../i18n/i18n-provider'
import { DropdownMenu, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { keepFocus } from '../../ui/keep-focus'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import type { ModelChoice } from './models/use-model-choice'
import { controlClasses, SheetRow } from './picker-parts'
import { useFocusReturn } from './use-focus-return'
import { VariantMenu } from './variant-menu'

type ThinkingControlProps = {
  choice: ModelChoice
  /** Given on phones, where a sheet takes the place of the menu. */
  onOpenSheet?(): void
}

/** To the name of the model, which says more than that this is left to it. A fraction of a pixel would cost that its last letters. */
const givesWay = 'shrink-9999!'

/** How hard the model thinks. Only for models that can be told. */
export function ThinkingControl({ choice, onOpenSheet }: ThinkingControlProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  // Has to stay above the early return, since hooks must run in the same order on each render.
  // With onOpenSheet isOpen stays false, so nothing happens here then.
  useFocusReturn(isOpen)
  const { model, variant } = choice
  const variants = choice.variantsOf(model)
  // The sheet of models has them too.
  const isLeftOut = onOpenSheet && !variant
  // With variants but none picked, the menu form still shows its button with the default text,
  // while the sheet form shows nothing.
  if (!model || variants.length === 0 || isLeftOut) return null
  const label = t('chat.modelControls.thinkingWith', { variant: variant ?? t('chat.modelControls.default') })
  const button = (
    <button
      type="button"
      aria-label={label}
      className={`${controlClasses} ${onOpenSheet ? 'max-w-16 shrink-0! @max-[20rem]/footer:hidden' : variant ? '' : givesWay}`}
      {...(onOpenSheet && { onMouseDown: keepFocus, onClick: onOpenSheet })}
    >
      {!onOpenSheet && <Icon name="brain-ai-3" className={variant ? 'size-3.5 text-info' : 'size-3.5'} />}
      <span className={variant ? 'truncate text-info' : 'truncate @max-xl:hidden'}>
        {variant ?? t('chat.modelControls.defaultThinking')}
      </span>
    </button>
  )
  // The menu's trigger would be a second way to open something, so the button goes out bare with
  // its own onClick.
  if (onOpenSheet) return button
  // The menu knows the default as an empty text: a null variant goes in as '', and picking ''
  // comes back as null, while 'high' passes unchanged.
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <Tooltip disabled={isOpen}>
        <TooltipTrigger asChild>
          <DropdownMenuTrigger asChild>{button}</DropdownMenuTrigger>
        </TooltipTrigger>
        <TooltipContent side="top">{label}</TooltipContent>
      </Tooltip>
      <VariantMenu
        side="top"
        align="end"
        variants={variants}
        finalFocus={false}
        value={variant ?? ''}
        onChange={(picked) => choice.pickModel(model, picked || null)}
      />
    </DropdownMenu>
  )
}

/**
 * The model is given apart from the choice, so the sheet can offer variants of one that isn't
 * current. Null leaves the sheet without rows.
 */
type ThinkingSheetProps = { open: boolean; choice: ModelChoice; model: SelectedModel | null; onBack?(): void; onClose(): void }

/** Picking a variant also picks its model. */
export function ThinkingSheet({ open, choice, model, onBack, onClose }: ThinkingSheetProps) {
  const { t } = useI18n()
  const title = t('chat.modelControls.thinking')
  // Stays undefined without onBack. Otherwise this header has to place the closeButton it is
  // handed.
  const renderHeader =
    onBack &&
    ((closeButton: ReactNode) => (
      <div className="flex shrink-0 items-center gap-2 border-b px-1 py-2">
        <IconButton
          icon="arrow-left"
          label={t('chat.modelControls.back')}
          hasTooltip={false}
          className="mv-touch-target size-8"
          onClick={onBack}
        />
        <h2 className="grow text-ui font-semibold">{title}</h2>
        {closeButton}
      </div>
    ))
  // The leading null is the row for the default, and `?? null` lets a missing variant match it.
  // The sheet closes only if pickModel answers with something truthy.
  return (
    <MobileOverlay {...{ open, title, onClose, renderHeader }}>
      {model &&
        [null, ...choice.variantsOf(model)].map((variant) => (
          <SheetRow
            key={variant}
            isChosen={variant === (choice.variantFor(model) ?? null)}
            onClick={() => choice.pickModel(model, variant) && onClose()}
          >
            {variant ? formatVariantLabel(variant) : t('chat.modelControls.default')}
          </SheetRow>
        ))}
    </MobileOverlay>
  )
}
