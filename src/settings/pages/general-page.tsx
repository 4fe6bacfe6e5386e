/*
 * Lays out the general page: one card for each entry of generalSections, in the order of that
 * array, then the user variables and the app links. The section titles serve as React keys and
 * must differ.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsPageFrame } from '../kit/page-frame'
import { PreferenceCard } from '../preferences/preference-section'
import { generalSections } from './general-preferences'
import { TrustedAppLinks } from './trusted-app-links'
import { UserVariables } from './user-variables'

export function GeneralPage() {
  const { t } = useI18n()
  return (
    <SettingsPageFrame title={t('settings.page.general.title')} showSaveStatus>
      {generalSections.map((section) => <PreferenceCard key={section.title} section={section} />)}
      <UserVariables />
      <TrustedAppLinks />
    </SettingsPageFrame>
  )
}
