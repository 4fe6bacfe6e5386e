/*
 * Draws a full-window cover with the logo, and fades it out once `ready` turns true. The end of
 * the opacity transition then removes it from the tree. While it waits, a timer may add a line
 * saying that the start is slow.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { mergeClassNames } from '../../../ui/class-names'
import { AnimatedLogo } from '../../../ui/icons/animated-logo'
import { readSplash } from './splash'

const patience = 8000

/** Covers the desktop shell's main window until it has a server. Once gone, it never comes back. */
export function StartupOverlay({ ready }: { ready: boolean }) {
  const { t } = useI18n()
  const [isSlow, setSlow] = useState(false)
  // A window that is ready at its first render skips the cover, as no fade would run to remove it.
  const [isGone, setGone] = useState(ready)
  useEffect(() => {
    if (ready) return
    // The splash is read when the 8 seconds are over: a text there already explains the wait.
    const timer = setTimeout(() => setSlow(readSplash() === ''), patience)
    return () => clearTimeout(timer)
  }, [ready])

  if (isGone) return null
  return (
    <div
      data-slot="startup-overlay"
      style={{ backgroundColor: 'var(--splash-background, var(--surface-background))' }}
      className={mergeClassNames(
        'fixed inset-0 z-9999 flex flex-col items-center justify-center transition-opacity duration-300 ease-out',
        ready && 'pointer-events-none opacity-0',
      )}
      onTransitionEnd={({ propertyName }) => propertyName === 'opacity' && ready && setGone(true)}
    >
      <AnimatedLogo width={120} height={120} />
      {isSlow && (
        <p role="status" className="mt-6 text-muted-foreground">
          {t('startup.overlay.slow')}
        </p>
      )}
    </div>
  )
}
