import { useI18n } from '../../i18n/i18n-provider'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'

type SettingsSearchFieldProps = { value: string; onChange: (text: string) => void; placeholder: string }

/** Narrows down what a page lists. Escape clears it first, and only then closes the settings. */
export function SettingsSearchField({ value, onChange, placeholder }: SettingsSearchFieldProps) {
  const { t } = useI18n()
  return (
    <div className="relative flex max-w-96 items-center">
      <Icon name="search" className="pointer-events-none absolute start-2.5 z-1 text-muted-foreground" />
      <Input
        aria-label={placeholder}
        placeholder={placeholder}
        value={value}
        className="px-8"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || value === '' || isImeComposing(event)) return
          event.preventDefault()
          event.stopPropagation()
          onChange('')
        }}
      />
      {value && (
        <IconButton icon="close" label={t('settings.view.search.clear')} hasTooltip={false} className="absolute end-1 size-6" onClick={() => onChange('')} />
      )}
    </div>
  )
}
