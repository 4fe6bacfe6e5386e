import { useEffect, useRef, useState } from 'react'
import { previewGrantSchema, type PreviewRequest, previewStateSchema } from '../../contract/files'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { isPathWithin } from '../../lib/paths'
import { callServer } from '../../runtime/call-server'
import { canElementsLoad } from '../../runtime/loadable-address'
import { getRuntimeUrls } from '../../runtime/urls'
import { describeFailure } from '../../sessions/describe-failure'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { onGitRefreshHint } from '../../sync/events/git-refresh'

type PreviewTarget = {
  path: string
  directory: string
  /** Another one asks for a new grant: any text that changes with the file. */
  revision: string
  /** Without scripts, and without anything from the web. */
  isStill: boolean
}

/** "alone": no frame of this window can load anything from the server. */
type PreviewGrantState =
  | { status: 'loading' }
  | { status: 'alone' }
  | { status: 'ready'; url: string; grant: string }
  | { status: 'error'; message: string | undefined }

/** The server's leave for a frame, which has no authority of its own, to load a page and what lies beside it. */
export function usePreviewGrant({ path, directory, revision, isStill }: PreviewTarget): PreviewGrantState {
  const [renewals, setRenewals] = useState(0)
  const key = JSON.stringify([path, directory, revision, isStill, renewals])
  const [answer, setAnswer] = useState<{ key: string; state: PreviewGrantState } | null>(null)
  /** Links may have led its frame to another page, where the next one goes on. */
  const last = useRef<{ path: string; grant: string } | null>(null)
  // The frame asks for the page itself, and for all that lies beside it.
  const isReachable = canElementsLoad()
  useEffect(() => {
    if (!isReachable) return undefined
    const left = new AbortController()
    const settle = (state: PreviewGrantState) => !left.signal.aborted && setAnswer({ key, state })
    const call = {
      method: 'POST',
      query: { directory: findSite(path, directory) },
      body: { path, still: isStill, after: last.current?.path === path ? last.current.grant : undefined } satisfies PreviewRequest,
      signal: left.signal,
    }
    callServer('/api/fs/preview', previewGrantSchema, call).then(
      ({ grant, page = encodePath(path) }) => {
        last.current = { path, grant }
        settle({ status: 'ready', url: previewGrantUrl(grant, page), grant })
      },
      (error: unknown) => settle({ status: 'error', message: describeFailure(error) }),
    )
    return () => left.abort()
  }, [key, path, directory, isStill, isReachable])
  const state: PreviewGrantState = !isReachable ? { status: 'alone' } : answer?.key === key ? answer.state : { status: 'loading' }
  // Nobody follows the files of an isolated space.
  const grant = state.status === 'ready' && spaceIdOfDirectory(path) === null ? state.grant : null
  // What it looks like stands in other files, and an agent may write these later.
  useEffect(() => {
    if (!grant) return undefined
    const left = new AbortController()
    const look = async () => {
      const call = { query: { grant }, signal: left.signal }
      const isChanged = await callServer('/api/fs/preview', previewStateSchema, call).then(
        (found) => found.isChanged,
        () => false,
      )
      if (isChanged && !left.signal.aborted) setRenewals((count) => count + 1)
    }
    const stopHints = onGitRefreshHint(() => void look())
    window.addEventListener('focus', look, { signal: left.signal })
    return () => {
      stopHints()
      left.abort()
    }
  }, [grant])
  return state
}

/** The folder whose files the page may load. One that a chat at the side has made lies in the project of that chat. */
function findSite(path: string, directory: string): string | undefined {
  if (isPathWithin(path, directory)) return directory
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, path)?.scopeDirectory
}

function encodePath(path: string): string {
  const segments = path.split('/').map(encodeURIComponent).join('/')
  return segments.startsWith('/') ? segments : `/${segments}`
}

function previewGrantUrl(grant: string, page: string): string {
  return getRuntimeUrls().api(`/api/fs/preview/${encodeURIComponent(grant)}${page}`)
}
