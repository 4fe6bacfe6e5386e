/*
 * Offers the provider's logo and the project symbols as one group of radio buttons. The choice is
 * held by the caller: the icon comes in, and onChange reports the next one.
 */
import { useId } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../../i18n/translate'
import { projectSymbolOptions } from '../../../../sessions/projects/project-appearance'
import { Icon } from '../../../../ui/icons/icon'
import { ProviderLogo } from '../../../../ui/icons/provider-logo'
import { FormRow } from './form-row'

/**
 * An icon of null stands for the provider's logo.
 */
type IconChoicesProps = { providerId: string; icon: string | null; onChange: (icon: string | null) => void }

/** What marks the provider in lists: the symbols that projects have, too. */
export function IconChoices({ providerId, icon, onChange }: IconChoicesProps) {
  const { t } = useI18n()
  // Radio buttons exclude one another by their shared name, so each group on a page needs its own.
  const group = useId()
  // What gets stored is the name of the icon; the key serves only to find its label.
  const symbols = projectSymbolOptions.map(({ key, icon: name }) => {
    return { name, label: t(`sessions.sidebar.projectEdit.icon.${key}` as TranslationKey) }
  })
  // The logo comes first, with null as its name. The cloud beside it is hidden unless it is the
  // first child, so it shows only when ProviderLogo draws no element.
  return (
    <FormRow label={t('settings.providers.page.custom.icon')}>
      {(labels) => (
        <span role="radiogroup" aria-label={labels['aria-label']} className="flex flex-wrap gap-1">
          {[{ name: null, label: t('settings.providers.page.custom.icon.logo') }, ...symbols].map(({ name, label }) => (
            <label
              key={name}
              title={label}
              className={
                'relative grid size-7 place-items-center rounded-md text-muted-foreground outline-focus hover:bg-hover active:bg-active ' +
                'has-checked:bg-selection has-checked:text-foreground has-checked:inset-ring has-checked:inset-ring-border-strong ' +
                'has-focus-visible:outline-2 pointer-coarse:size-touch'
              }
            >
              {name ? (
                <Icon name={name} />
              ) : (
                <span aria-hidden="true" className="grid *:not-first:hidden">
                  <ProviderLogo providerId={providerId} alt="" ignoreCustomIcon />
                  <Icon name="cloud" />
                </span>
              )}
              <input
                type="radio"
                name={group}
                aria-label={label}
                checked={icon === name}
                className="absolute size-full opacity-0"
                onChange={() => onChange(name)}
              />
            </label>
          ))}
        </span>
      )}
    </FormRow>
  )
}
