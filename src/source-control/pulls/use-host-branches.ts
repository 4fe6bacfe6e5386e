import { useEffect, useRef, useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import { hostBranchesSchema } from '../../contract/trackers'
import { createLoadCache } from '../data/load-cache'
import { readFromHost } from '../data/references'

const branches = createLoadCache<SourceControlContext, string[]>(async (context, { isFresh }) => {
  return (await readFromHost('branches', hostBranchesSchema, context, {}, isFresh)).branches
})

const none: readonly string[] = []
/** The server reads no longer list. */
const longestList = 3_000
/** In milliseconds: typing asks no host for every letter. */
const typingPause = 250

/** The branches of a repository at its host, and a search for those that a list of all has no room for. */
export function useHostBranches(place: SourceControlContext) {
  const { value: listed = none, failure, reload } = branches.useLoaded(place)
  const key = JSON.stringify(place)
  const [found, setFound] = useState({ key, names: none })
  const typing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(typing.current), [])
  const search = (words: string) => {
    clearTimeout(typing.current)
    const query = words.trim()
    if (!query || listed.length < longestList) return
    typing.current = setTimeout(async () => {
      const answer = await readFromHost('branches', hostBranchesSchema, place, { query }).catch(() => null)
      // An earlier question may be answered later, and what was chosen stays in the list.
      if (answer) setFound((held) => ({ key, names: [...new Set([...(held.key === key ? held.names : none), ...answer.branches])] }))
    }, typingPause)
  }
  const more = found.key === key ? found.names.filter((name) => !listed.includes(name)) : none
  return { offered: more.length > 0 ? [...listed, ...more] : listed, search, failure, reload }
}
