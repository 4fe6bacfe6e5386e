import { createContext, type ReactNode, useContext, useMemo } from 'react'
import type { Provider } from '../../contract/source-control'
import type { ComparedPull } from '../../contract/walkthroughs'
import { pullLabel } from '../../shell/branch-pulls'

const PullContext = createContext<{ label: string; provider: Provider } | null>(null)

/** The pull request whose changes are shown. Null: they are changes of the files here. */
export const useShownPull = () => useContext(PullContext)

/**
 * Around changes of a pull request, whose files may be others here or not be here at all: comments on them name the pull request, and
 * nobody looks for their lines on the disk.
 */
export function ChangesOfPull({ pull, children }: { pull: ComparedPull | null; children: ReactNode }) {
  const value = useMemo(() => {
    if (!pull) return null
    const {
      context: { provider },
      number,
    } = pull
    return { label: `${provider === 'gitlab' ? '' : 'PR '}${pullLabel({ provider, number })}`, provider }
  }, [pull])
  return <PullContext value={value}>{children}</PullContext>
}
