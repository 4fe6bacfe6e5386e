/*
 * Picks between two screens by screen.screen: 'chooser' gives FirstChoice, the other value gives
 * Recovery with the whole screen object. A link that arrives while the window is open is kept here
 * and handed to whichever one is shown.
 */
import { useEffect, useState } from 'react'
import { followConnectLinks } from '../../../runtime/desktop-windows'
import { PlainTitleBar } from '../../../shell/plain-title-bar'
import { AnimatedLogo } from '../../../ui/icons/animated-logo'
import type { BootScreenProps } from '../splash/boot-screen'
import { FirstChoice } from './first-choice'
import { Recovery } from './recovery'

/** What the desktop shell's window shows while it has no server to work with. */
export function BootScreen({ screen, onCliAvailable }: BootScreenProps) {
  // Undefined counts as available; only an explicit false takes the local ways off.
  const isLocalAvailable = screen.localAvailable !== false
  /** Of a server, opened on this computer. */
  const [link, setLink] = useState<string>()
  // What followConnectLinks returns becomes the effect's cleanup. A new link changes FirstChoice's
  // key, so its tab is chosen afresh.
  useEffect(() => followConnectLinks(setLink), [])
  return (
    <main className="app-region-drag relative flex h-dvh overflow-y-auto bg-background text-foreground">
      <PlainTitleBar />
      <div className="app-region-no-drag m-auto flex w-full max-w-md flex-col gap-6 p-6 pt-12">
        <AnimatedLogo width={48} height={48} className="mx-auto" />
        {screen.screen === 'chooser' ? (
          <FirstChoice key={link} isLocalAvailable={isLocalAvailable} link={link} onContinue={onCliAvailable} />
        ) : (
          <Recovery screen={screen} isLocalAvailable={isLocalAvailable} link={link} />
        )}
      </div>
    </main>
  )
}
