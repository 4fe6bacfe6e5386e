import { useEffect, useRef, useState } from 'react'
import { openCodeResolution, type OpenCodeResolution } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { callServer } from '../../../runtime/call-server'
import { chooseDefaultHost } from '../../../runtime/hosts/desktop-hosts'
import { OpenCodeProgramCard } from '../../../settings/pages/general/opencode-program-card'
import { Button } from '../../../ui/button'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { Spinner } from '../../../ui/spinner'
import { BootHeading } from './boot-heading'
import { OtherServer } from './other-server'

type Place = 'localInstall' | 'connectRemote'

/** The first start: with this computer's own server, or with one that runs elsewhere. */
export function FirstChoice({ isLocalAvailable, onContinue }: { isLocalAvailable: boolean; onContinue: () => void }) {
  const { t } = useI18n()
  const [place, setPlace] = useState<Place>(isLocalAvailable ? 'localInstall' : 'connectRemote')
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
      {place === 'localInstall' ? <ThisComputer onContinue={onContinue} /> : <OtherServer />}
    </>
  )
}

const period = 2_500
const isInstalled = ({ source, detectedNow }: OpenCodeResolution) => source !== 'demonstration' || detectedNow !== undefined

/** Waits for OpenCode, and goes on by itself only when it was installed meanwhile. */
function ThisComputer({ onContinue }: { onContinue: () => void }) {
  const { t } = useI18n()
  const [found, setFound] = useState<boolean | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const wasMissing = useRef(false)
  const isBusy = useRef(false)

  const begin = async () => {
    if (isBusy.current) return
    isBusy.current = true
    setProblem(null)
    try {
      await chooseDefaultHost('local')
      onContinue()
    } catch (error) {
      setProblem(error instanceof Error ? error.message : String(error))
    }
    isBusy.current = false
  }
  const beginLatest = useRef(begin)
  useEffect(() => {
    beginLatest.current = begin
  })
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    let isOver = false
    const look = async () => {
      const known = await callServer('/api/config/opencode-resolution', openCodeResolution, { failure: '' }).catch(() => null)
      if (isOver) return
      const isThere = known !== null && isInstalled(known)
      setFound(isThere)
      const isWriting = document.activeElement?.matches('input, textarea') === true
      if (isThere && wasMissing.current && !isWriting) return void beginLatest.current()
      wasMissing.current ||= !isThere
      timer = setTimeout(look, period)
    }
    void look()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [])
  return (
    <div className="flex flex-col gap-5">
      <p role="status" className="flex items-center justify-center gap-2 text-ui">
        {!found && <Spinner className="size-3.5" />}
        {t(`onboarding.localSetup.status.${found === null ? 'looking' : found ? 'found' : 'watching'}`)}
      </p>
      {found === false && <OpenCodeProgramCard canRestart={false} onRestarted={() => void begin()} />}
      <Button className="w-full" disabled={found === null} onClick={() => void begin()}>
        {t(`onboarding.localSetup.actions.${found === false ? 'continueWithout' : 'continue'}`)}
      </Button>
      {problem && <p role="alert" className="text-ui text-error">{problem}</p>}
    </div>
  )
}
