import { useEffect, useState } from 'react'
import {
  type DesktopBootOutcome,
  type DesktopBootScreen,
  getDesktopBootOutcome,
  readDesktopBootOutcomeStatus,
  resolveDesktopBootScreen,
} from '../../runtime/desktop-bridge'
import { translateNow } from '../../i18n/translate-now'
import { readHostGlobal } from '../../runtime/host-globals'
import { isDesktopShell } from '../../runtime/platform'
import { readSplash, sayOnSplash } from './splash/splash'

export type DesktopBoot = {
  /** Fixed for the page's life. */
  isDesktopShell: boolean
  /** Whether the shell has said which server this window starts on. */
  status: ReturnType<typeof readDesktopBootOutcomeStatus>
  outcome: DesktopBootOutcome | null
  screen: DesktopBootScreen | null
}

const firstPoll = 200
const longestPoll = 2000
const patience = 50

function readDesktopBoot(): DesktopBoot {
  const isDesktop = isDesktopShell()
  const outcome = getDesktopBootOutcome()
  const screen = resolveDesktopBootScreen({ isDesktopShell: isDesktop, bootOutcome: outcome })
  // A window that was opened for one server has nothing to decide.
  const isDecided = readHostGlobal('__MORVALEN_EXPLICIT_RUNTIME__') === true
  return { isDesktopShell: isDesktop, status: isDecided ? 'valid' : readDesktopBootOutcomeStatus(), outcome, screen }
}

/** The desktop shell's verdict about the window's server. It may come after the page. */
export function useDesktopBoot(): DesktopBoot {
  const [boot, setBoot] = useState(readDesktopBoot)
  const isWaiting = boot.isDesktopShell && boot.status === 'not-injected'

  useEffect(() => {
    if (!isWaiting) return
    let polls = 0
    let timer = setTimeout(poll, firstPoll)
    function poll(): void {
      polls += 1
      const next = readDesktopBoot()
      if (next.status !== 'not-injected') return setBoot(next)
      const slowText = translateNow('startup.desktop.slow')
      if (polls >= patience && readSplash() !== slowText) sayOnSplash(slowText)
      timer = setTimeout(poll, Math.min(firstPoll * 1.1 ** polls, longestPoll))
    }
    return () => clearTimeout(timer)
  }, [isWaiting])

  useEffect(() => {
    if (boot.isDesktopShell && boot.status === 'malformed') sayOnSplash(translateNow('startup.desktop.failed'))
  }, [boot])

  return boot
}
