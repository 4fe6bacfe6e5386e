import { useEffect, useEffectEvent, useMemo } from 'react'
import type { ComparedPull } from '../../contract/walkthroughs'
import { useReferenceDetail } from '../../source-control/data/references'

/** A chosen pull request with its newest commit: its author may have pushed since it was chosen. */
export function usePresentPull<Pull extends ComparedPull>(chosen: Pull | null, isVisible: boolean): Pull | null {
  const question = chosen && { context: chosen.context, kind: 'pull' as const, number: chosen.number }
  const { value, reload } = useReferenceDetail(question, isVisible)
  const known = value?.reference.kind === 'pull' ? value.reference.headSha : undefined
  // A list, or the state of a branch, may have told of a commit before this did.
  const compareWithChoice = useEffectEvent(() => {
    if (chosen && known && known !== chosen.headSha) void reload()
  })
  useEffect(() => compareWithChoice(), [chosen, known])
  const headSha = known ?? chosen?.headSha
  return useMemo(() => (chosen && headSha !== undefined ? { ...chosen, headSha } : null), [chosen, headSha])
}
