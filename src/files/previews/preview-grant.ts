import { useEffect, useState } from 'react'
import { previewGrantSchema, type PreviewRequest } from '../../contract/files'
import { runtimeFetch } from '../../runtime/request'
import { getRuntimeUrls } from '../../runtime/urls'

type PreviewTarget = {
  path: string
  directory: string
  /** Another one asks for a new grant: any text that changes with the file. */
  revision: string
  /** Without scripts, and without anything from the web. */
  isStill: boolean
}

type PreviewGrantState =
  | { status: 'idle' }
  | { status: 'loading' }
  | { status: 'ready'; url: string }
  | { status: 'error'; message: string }

/** The server's leave for a frame, which has no authority of its own, to load a page and what lies beside it. */
async function requestPreviewGrant(
  { path, directory, isStill }: Omit<PreviewTarget, 'revision'>,
  signal: AbortSignal,
  request: typeof runtimeFetch = runtimeFetch,
): Promise<string> {
  const response = await request('/api/fs/preview', {
    method: 'POST',
    query: { directory: directory || undefined },
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ path, still: isStill } satisfies PreviewRequest),
    signal,
  })
  if (!response.ok) throw new Error(`Preview grant request failed (${response.status})`)
  const answer = previewGrantSchema.safeParse(await response.json().catch(() => null))
  if (!answer.success) throw new Error('Preview grant response was invalid')
  return answer.data.grant
}

function previewGrantUrl(grant: string, path: string): string {
  const segments = path.split('/').map(encodeURIComponent).join('/')
  return getRuntimeUrls().api(`/api/fs/preview/${encodeURIComponent(grant)}${segments.startsWith('/') ? '' : '/'}${segments}`)
}

export function usePreviewGrant({ path, directory, revision, isStill }: PreviewTarget, fallbackMessage: string): PreviewGrantState {
  const key = JSON.stringify([path, directory, revision, isStill])
  const [answer, setAnswer] = useState<{ key: string; state: PreviewGrantState } | null>(null)
  useEffect(() => {
    if (!path) return
    const left = new AbortController()
    const settle = (state: PreviewGrantState) => !left.signal.aborted && setAnswer({ key, state })
    requestPreviewGrant({ path, directory, isStill }, left.signal).then(
      (grant) => settle({ status: 'ready', url: previewGrantUrl(grant, path) }),
      (error: unknown) => settle({ status: 'error', message: (error instanceof Error && error.message) || fallbackMessage }),
    )
    return () => left.abort()
  }, [key, path, directory, isStill, fallbackMessage])
  if (!path) return { status: 'idle' }
  return answer?.key === key ? answer.state : { status: 'loading' }
}
