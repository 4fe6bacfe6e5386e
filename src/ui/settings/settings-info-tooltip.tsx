import { useEffect, useRef, useState, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../class-names'
import { Icon } from '../icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../popups/tooltip'

type SettingsInfoTooltipProps = {
  /** The explanation. */
  children: ReactNode
  className?: string
  contentClassName?: string
}

/** A small button that explains a setting: by hover and focus like any tooltip, and by a click for those who can't hover. */
export function SettingsInfoTooltip({ children, className, contentClassName }: SettingsInfoTooltipProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const buttonRef = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    if (!isOpen) return
    const closeOutside = (event: PointerEvent) => {
      if (!event.composedPath().includes(buttonRef.current ?? document)) setOpen(false)
    }
    document.addEventListener('pointerdown', closeOutside, true)
    return () => document.removeEventListener('pointerdown', closeOutside, true)
  }, [isOpen])

  return (
    <Tooltip open={isOpen} disableHoverablePopup={false} onOpenChange={setOpen}>
      <TooltipTrigger
        ref={buttonRef}
        type="button"
        closeOnClick={false}
        aria-label={t('settings.common.infoAria')}
        aria-expanded={isOpen}
        className={mergeClassNames(
          'mv-touch-target grid size-5 shrink-0 cursor-help place-items-center rounded-sm text-muted-foreground',
          'hover:bg-hover hover:text-foreground active:bg-active',
          className,
        )}
        onClick={(event) => {
          // Neither the tooltip nor the row that the button lies in has a use for this click.
          event.preventBaseUIHandler()
          event.preventDefault()
          event.stopPropagation()
          setOpen(!isOpen)
        }}
      >
        <Icon name="information" className="size-3.5" />
      </TooltipTrigger>
      <TooltipContent sideOffset={8} className={mergeClassNames('max-w-96', contentClassName)}>
        {children}
      </TooltipContent>
    </Tooltip>
  )
}
