/*
 * Lists the link schemes that the trust store holds and lets the user take each one back. The
 * component keeps no state of its own: removing a scheme changes the store, and the subscription
 * draws the list again. Schemes are stored without "://", which is added for display only, so the
 * bare scheme is what goes back to the store. An empty list shows a note.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { useAppLinkTrustStore } from '../../../ui/app-links'
import { Button } from '../../../ui/button'
import { NoteRow } from '../../../kit/settings/note-row'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'

/** The kinds of links that start other applications without a question, because the user has said so. */
export function TrustedAppLinks() {
  const { t } = useI18n()
  const schemes = useAppLinkTrustStore((state) => state.trustedSchemes)
  const remove = useAppLinkTrustStore((state) => state.removeTrustedScheme)
  return (
    <SettingsCard title={t('settings.appLinks.title')} description={t('settings.appLinks.description')} settingsItem="general.app-links">
      {schemes.length === 0 && <NoteRow text={t('settings.appLinks.none')} />}
      {schemes.map((scheme) => (
        <SettingsCardRow
          key={scheme}
          label={
            <bdi dir="ltr" className="font-mono text-code">
              {scheme}://
            </bdi>
          }
        >
          <Button variant="outline" size="sm" aria-label={t('settings.appLinks.removeAria', { scheme })} onClick={() => remove(scheme)}>
            {t('settings.appLinks.remove')}
          </Button>
        </SettingsCardRow>
      ))}
    </SettingsCard>
  )
}
