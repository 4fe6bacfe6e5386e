/*
 * Asks the local server again and again whether it has OpenCode, and shows the button to continue
 * or the ways to install it. The answers pass through judge into finding; begin is the one way
 * out, whether a click, an installation or the polling leads there. It restarts OpenCode if that
 * is needed, makes 'local' the default host and only then calls onContinue.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { restartOpenCode } from '../../../config/opencode/restart-opencode'
import { openCodeResolution, type OpenCodeResolution } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { callServer } from '../../../runtime/call-server'
import { chooseDefaultHost } from '../../../runtime/hosts/desktop-hosts'
import { operatingSystem } from '../../../runtime/platform'
import { explainFailure } from '../../../sessions/describe-failure'
import { InstallOpenCode } from '../../../settings/pages/general/install-opencode'
import { OpenCodeProgramCard } from '../../../settings/pages/general/opencode-program-card'
import { Button } from '../../../ui/button'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../../ui/collapsible'
import { Icon } from '../../../ui/icons/icon'
import { LinkButton } from '../../../ui/link-button'
import { Spinner } from '../../../ui/spinner'

/**
 * 'silent' means that no answer could be read, which is not the same as 'missing': it leaves the
 * continue button usable.
 */
type Finding = 'looking' | 'silent' | 'missing' | 'found'

/**
 * Only the source 'demonstration' with nothing detected is 'missing'. The same source with
 * detectedNow set is 'found', and so is another source.
 */
function judge(known: OpenCodeResolution | null): Finding {
  if (!known) return 'silent'
  return known.source !== 'demonstration' || known.detectedNow ? 'found' : 'missing'
}

/**
 * A failure becomes null, so the poll goes on after it.
 */
const readResolution = () => callServer('/api/config/opencode-resolution', openCodeResolution).catch(() => null)
const period = 2_500

/** Begins with the server of this computer. Goes on by itself only when OpenCode was installed meanwhile. */
export function ThisComputer({ onContinue }: { onContinue: () => void }) {
  const { t } = useI18n()
  const [finding, setFinding] = useState<Finding>('looking')
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  // A ref, as isBusy changes only with the next render: a click and the poll could otherwise both
  // get past the check.
  const isBeginning = useRef(false)

  /** With the OpenCode of this computer, or without any. */
  const begin = async (hasOpenCode: boolean) => {
    if (isBeginning.current) return
    isBeginning.current = true
    setBusy(true)
    setProblem(null)
    try {
      const known = hasOpenCode ? await readResolution() : null
      // The server still reports 'demonstration' but detects a program by now, so OpenCode has to
      // restart with that one before going on.
      const isNew = known?.source === 'demonstration' && known.detectedNow !== undefined
      // Throwing here skips the two steps below: the default host stays as it was and the reason
      // is shown.
      if (isNew && !(await restartOpenCode(t, known.detectedNow))) throw new Error(t('onboarding.localSetup.errors.cliNotReady'))
      await chooseDefaultHost('local')
      onContinue()
    } catch (error) {
      setProblem(explainFailure(error))
    }
    isBeginning.current = false
    setBusy(false)
  }
  // The poll is set up once and would keep the begin of the first render, with its old t and
  // onContinue.
  const beginLatest = useRef(begin)
  useEffect(() => {
    beginLatest.current = begin
  })
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    let isOver = false
    let wasMissing = false
    const look = async () => {
      const found = judge(await readResolution())
      // An answer that arrives after unmounting is dropped, and no new timer is set.
      if (isOver) return
      // The path of another one may be half typed, and would vanish.
      const isWriting =
        document.activeElement?.matches('input, textarea') === true || document.querySelector('form[data-unsaved="true"]') !== null
      // Keeps the installation on screen while somebody types there; the next look after that acts
      // on the finding.
      if (!(found !== 'missing' && wasMissing && isWriting)) setFinding(found)
      // Missing, then found begins by itself; found at the first look waits for the button.
      // Returning here ends the polling, also if begin fails.
      if (found === 'found' && wasMissing && !isWriting) return void beginLatest.current(true)
      // Stays true once set, so missing, silent, found still begins.
      wasMissing ||= found === 'missing'
      // Set only after the answer, so two looks of the poll never overlap, and a slow answer
      // stretches the interval beyond 2.5 seconds.
      timer = setTimeout(look, period)
    }
    void look()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [])

  return (
    <div className="flex flex-col gap-4">
      {finding === 'missing' ? (
        <Installation onFound={() => void begin(true)} />
      ) : (
        <p role="status" className="flex items-center justify-center gap-2 text-ui">
          {finding !== 'found' && <Spinner className="size-3.5" />}
          {t(`onboarding.localSetup.status.${finding}`)}
        </p>
      )}
      {finding !== 'missing' && (
        <Button className="w-full" disabled={finding === 'looking' || isBusy} onClick={() => void begin(true)}>
          {t('onboarding.localSetup.actions.continue')}
        </Button>
      )}
      {problem && (
        <p role="alert" className="text-ui text-error">
          {problem}
        </p>
      )}
      {(finding === 'missing' || problem !== null) && (
        <Button variant="outline" className="w-full" disabled={isBusy} onClick={() => void begin(false)}>
          {t('onboarding.localSetup.actions.continueWithout')}
        </Button>
      )}
    </div>
  )
}

/** How OpenCode gets here. */
function Installation({ onFound }: { onFound: () => void }) {
  const { t } = useI18n()
  const [isLooking, setLooking] = useState(false)
  // Looks without waiting for the period. The poll may find it at the same moment; the ref in
  // begin lets only one through.
  const lookNow = async () => {
    setLooking(true)
    if (judge(await readResolution()) === 'found') onFound()
    setLooking(false)
  }
  // Ends of translation keys: Windows gets one hint, other systems two.
  const hints = operatingSystem() === 'win32' ? (['windows.hintDetectionFailed'] as const) : (['hint.ensurePath', 'hint.setEnv'] as const)
  return (
    <>
      <div className="flex flex-col gap-2 text-ui">
        <p>{t('onboarding.localSetup.intro')}</p>
        <InstallOpenCode onInstalled={onFound} />
        <p className="flex items-center gap-2 text-meta text-muted-foreground">
          <Spinner className="size-3.5" />
          <span role="status">{t('onboarding.localSetup.status.watching')}</span>
          <LinkButton className="ms-auto" disabled={isLooking} onClick={() => void lookNow()}>
            {t(`onboarding.localSetup.actions.${isLooking ? 'checking' : 'checkNow'}`)}
          </LinkButton>
        </p>
      </div>
      <div className="flex flex-col gap-1">
        <Fold title={t('onboarding.localSetup.advanced.title')}>
          <OpenCodeProgramCard isWhole={false} onRestarted={onFound} />
        </Fold>
        <Fold title={t('onboarding.localSetup.troubleshoot.title')}>
          <ul className="flex list-disc flex-col gap-1.5 ps-5 text-ui text-muted-foreground">
            {hints.map((hint) => (
              <li key={hint}>{t(`onboarding.localSetup.${hint}`)}</li>
            ))}
          </ul>
        </Fold>
      </div>
    </>
  )
}

function Fold({ title, children }: { title: string; children: ReactNode }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <Collapsible open={isOpen} onOpenChange={setOpen}>
      <CollapsibleTrigger className="justify-start pointer-coarse:min-h-touch">
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} />
        {title}
      </CollapsibleTrigger>
      <CollapsibleContent className="px-2 py-2">{children}</CollapsibleContent>
    </Collapsible>
  )
}
