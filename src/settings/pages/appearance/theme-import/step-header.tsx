/*
 * Draws the top line of an import step: a back button that the step can disable while it is busy,
 * a title if there is one, and room after it for the step's own buttons.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { Icon } from '../../../../ui/icons/icon'

type StepHeaderProps = { title?: string; isDisabled?: boolean; onBack: () => void; children?: ReactNode }

export function StepHeader({ title, isDisabled = false, onBack, children }: StepHeaderProps) {
  const { t } = useI18n()
  return (
    <div className="flex items-center gap-2">
      <Button variant="ghost" size="sm" className="-ms-3" disabled={isDisabled} onClick={onBack}>
        <Icon name="arrow-left" />
        {t('settings.themeImport.back')}
      </Button>
      {title && (
        <h3 className="min-w-0 grow truncate font-medium">
          <bdi>{title}</bdi>
        </h3>
      )}
      {children}
    </div>
  )
}
