import { useEffect } from 'react'
import { useKnownHosts } from '../../accounts/accounts-store'
import { isPhoneShell } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { cleanMergedWorktrees } from './merged-worktrees'

const firstLook = 30_000
const interval = 5 * 60_000

/** For those who have switched it on. */
export function MergedWorktreeCleanup(): null {
  const isWanted = useUIStore((state) => state.mergedWorktreeCleanupEnabled && !state.isMobile) && !isPhoneShell()
  const hasAccount = useKnownHosts()?.some(({ accounts }) => accounts.length > 0)
  useEffect(() => {
    if (!isWanted || !hasAccount) return undefined
    // What fails, such as at a host that is away, is tried again the next time.
    const look = () => void cleanMergedWorktrees().catch(() => {})
    const first = setTimeout(look, firstLook)
    const timer = setInterval(look, interval)
    return () => {
      clearTimeout(first)
      clearInterval(timer)
    }
  }, [isWanted, hasAccount])
  return null
}
