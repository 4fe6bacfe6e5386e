import { memo } from 'react'
import { useConfigStore } from '../config/config-store'
import { opencodeClient } from '../runtime/opencode/client'
import { isDesktopShell } from '../runtime/platform'
import { useDirectoryStore } from '../sessions/directories/directory-store'
import { useWindowParts } from '../shell/window-parts'
import { SyncProvider } from '../sync/sync-provider'
import { noteMissingDialog } from '../ui/dialogs/question'
import { LateView } from '../ui/late-view'
import { TooltipProvider } from '../ui/popups/tooltip'
import { AppEffects } from './effects/app-effects'
import { MainLayout } from './layout/main-layout'
import { useIsStartOver } from './start-up/late-code'

/** Everything that works with a server. It is made anew for each. */
export const Workspace = memo(function Workspace() {
  const directory = useDirectoryStore((state) => state.currentDirectory)
  const transport = useConfigStore((state) => state.settingsMessageStreamTransport)
  return (
    <SyncProvider sdk={opencodeClient.getSdkClient()} transport={transport} directory={directory}>
      <Content />
    </SyncProvider>
  )
})

/** Of what changes around it only those parts draw again that read it. */
const Content = memo(function Content() {
  return (
    <TooltipProvider delayDuration={300} skipDelayDuration={150}>
      {/* The desktop shell's window has a backdrop of its own. */}
      <div className={isDesktopShell() ? 'h-dvh' : 'h-dvh bg-background'}>
        <AppEffects isMainWindow />
        <MainLayout />
        <WindowDialogs />
      </div>
    </TooltipProvider>
  )
})

/** None of them is part of the first screen: they are fetched once the start is over, and stay. */
function WindowDialogs() {
  const dialogs = useWindowParts((state) => state.dialogs)
  return useIsStartOver() && dialogs.map((load, index) => <LateView key={index} load={load} props={{}} onFailure={noteMissingDialog} />)
}
