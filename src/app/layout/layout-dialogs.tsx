/*
 * Mounts dialogs when their flag in the interface store is first set, so that their code isn't
 * asked for earlier. A dialog from the list goes again after its fade, while the settings stay
 * mounted. When one fails, its mount state and its flag are both reset, and the next opening
 * starts afresh.
 */
import { useEffect, useState } from 'react'
import { useLayoutViews, type LayoutDialog } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { LateDialog } from '../../ui/late-view'

/** The dialogs that a flag of the interface store opens, and the settings. */
export function LayoutDialogs() {
  const dialogs = useLayoutViews((state) => state.dialogs)
  return (
    <>
      {dialogs.map((dialog, index) => (
        <DialogSlot key={index} {...dialog} />
      ))}
      <SettingsScreen />
    </>
  )
}

/** What a dialog needs to fade out. */
const fadeTime = 200

/**
 * The flag says what is wanted, `isThere` what is mounted: it follows at once on opening, and 200
 * ms late on closing.
 */
function DialogSlot({ isOpen: readOpen, close, load }: LayoutDialog) {
  const isOpen = useUIStore(readOpen)
  const [isThere, setThere] = useState(isOpen)
  // Set during the render, so React repeats it at once with the dialog in place, before anything
  // is painted without it.
  if (isOpen && !isThere) setThere(true)
  useEffect(() => {
    if (isOpen) return undefined
    const timer = setTimeout(() => setThere(false), fadeTime)
    // Opened again within the fade, the dialog keeps its place, because the pending removal is
    // cancelled.
    return () => clearTimeout(timer)
  }, [isOpen])
  // Both steps are needed: with the flag still set, the next render would mount the dialog again.
  const giveUp = () => {
    setThere(false)
    close(useUIStore.getState())
  }
  return isThere && <LateDialog load={load} props={{}} isOpen={isOpen} onFailure={giveUp} />
}

/** Fetched when it is first opened, and kept from then on. */
function SettingsScreen() {
  const load = useLayoutViews((state) => state.settings)
  const isOpen = useUIStore((state) => state.isSettingsDialogOpen)
  const setOpen = useUIStore((state) => state.setSettingsDialogOpen)
  const [isNeeded, setNeeded] = useState(isOpen)
  if (isOpen && !isNeeded) setNeeded(true)
  const giveUp = () => {
    setNeeded(false)
    setOpen(false)
  }
  // Without a settings view `load` is null, and the flag opens nothing.
  return load && isNeeded && <LateDialog load={load} props={{ open: isOpen, onOpenChange: setOpen }} isOpen={isOpen} onFailure={giveUp} />
}
