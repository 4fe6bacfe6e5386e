/*
 * Shows ThisComputer or OtherServer below one heading, by the place that is held in state. The
 * switch between them appears only where a local server is available. ThisComputer reports through
 * onContinue, while OtherServer restarts the window by itself.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { BootHeading } from './boot-heading'
import { OtherServer } from './other-server'
import { ThisComputer } from './this-computer'

type Place = 'localInstall' | 'connectRemote'

type FirstChoiceProps = {
  isLocalAvailable: boolean
  /** Of a server that somebody has chosen already. */
  link: string | undefined
  onContinue: () => void
}

/** The first start: with this computer's own server, or with one that runs elsewhere. */
export function FirstChoice({ isLocalAvailable, link, onContinue }: FirstChoiceProps) {
  const { t } = useI18n()
  // Read only on mount; BootScreen's key brings a remount when a link arrives. A local server
  // without a link starts at 'localInstall'. Otherwise it is 'connectRemote', which nothing can
  // change while the switch is hidden.
  const [place, setPlace] = useState<Place>(isLocalAvailable && !link ? 'localInstall' : 'connectRemote')
  return (
    <>
      <BootHeading title={t('onboarding.chooser.title')}>{t('onboarding.chooser.description')}</BootHeading>
      {isLocalAvailable && (
        <SettingsSegmentedControl
          aria-label={t('onboarding.chooser.title')}
          className="mx-auto"
          value={place}
          options={(['localInstall', 'connectRemote'] as const).map((value) => ({ value, label: t(`onboarding.chooser.tabs.${value}`) }))}
          onChange={setPlace}
        />
      )}
      {place === 'localInstall' ? <ThisComputer onContinue={onContinue} /> : <OtherServer link={link} />}
    </>
  )
}
