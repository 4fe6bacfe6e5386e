import { useEffect } from 'react'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { onReturnToWindow } from '../../ui/after-paint'
import { findTransfer, loadRemotes, watchTransfers } from './run-transfer'
import { useTransfersStore } from './transfers-store'

/** What another window has begun shows after this time at the latest. The server hardly needs git for it. */
const lookingAgain = 3_000

/** Keeps the remotes and what runs with them up to date for as long as somebody sees the folder. */
export function useTransfers(directory: string, isVisible: boolean): void {
  useEffect(() => {
    if (!isVisible) return
    const load = () => void loadRemotes(directory)
    const look = () => {
      if (document.hidden) return
      void findTransfer(directory)
      // The button waits for the first one, which somebody adds in a terminal.
      if (!useTransfersStore.getState().remotes.get(directory)?.length) load()
    }
    look()
    load()
    const timer = setInterval(look, lookingAgain)
    const stops = [
      watchTransfers(directory),
      // An edited file changes no remote.
      onGitRefreshHint(({ paths }) => paths || load()),
      onReturnToWindow(load),
    ]
    return () => {
      clearInterval(timer)
      for (const stop of stops) stop()
    }
  }, [directory, isVisible])
}
