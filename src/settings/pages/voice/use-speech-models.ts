/*
 * Keeps a component informed about the server's speech models and sends the requests that download
 * or remove them. An effect asks for the status and repeats that while some model is downloading,
 * then stops. Each request ends by starting the effect again through the `looks` counter, which is
 * how a new download comes to be followed.
 */
import { useEffect, useState } from 'react'
import type { z } from 'zod'
import { speechModelStatus } from '../../../contract/speech-models'
import { useI18n } from '../../../i18n/i18n-provider'
import { pause } from '../../../lib/pause'
import { callServer } from '../../../runtime/call-server'
import { runtimeFetch } from '../../../runtime/request'
import { toast } from '../../../ui/toast'

type Status = z.output<typeof speechModelStatus>

const betweenLooks = 2_000

/** What the server has of its speech models, followed while something is downloaded. It is asked only when somebody wants to see them. */
export function useSpeechModels(isWanted: boolean) {
  const { t } = useI18n()
  const [status, setStatus] = useState<Status | 'loading' | 'error'>('loading')
  // Its value means nothing; a change makes the effect abort the running loop and start a fresh
  // one.
  const [looks, setLooks] = useState(0)
  const [busyId, setBusyId] = useState<string | null>(null)

  useEffect(() => {
    if (!isWanted) return undefined
    const leaving = new AbortController()
    const { signal } = leaving
    const follow = async () => {
      // One look that fails tells nothing about a download.
      let isAtWork = true
      // It asks at least once. A failed look leaves `isAtWork` as it was, so even a first failure
      // is tried again after two seconds.
      do {
        const next = await callServer('/api/dictation/status', speechModelStatus, { signal }).catch(() => null)
        // Leaving makes the pending call fail too. Without this check that would be taken for an
        // error of the server.
        if (signal.aborted) return
        // A failure keeps the last known status on screen; "error" shows just when there is none
        // yet.
        setStatus((known) => next ?? (typeof known === 'object' ? known : 'error'))
        if (next) isAtWork = [...next.models, ...next.ttsModels].some(({ downloading }) => downloading)
        if (isAtWork) await pause(betweenLooks)
      } while (isAtWork && !signal.aborted)
    }
    void follow()
    return () => leaving.abort()
  }, [isWanted, looks])

  const look = () => setLooks((count) => count + 1)
  // A refusal and a lost connection end in the same message. The status is looked up again either
  // way, because the loop may have ended long ago.
  async function request(id: string, method: 'POST' | 'DELETE'): Promise<void> {
    setBusyId(id)
    const path = `/api/dictation/models/${encodeURIComponent(id)}${method === 'POST' ? '/download' : ''}`
    const response = await runtimeFetch(path, { method }).catch(() => null)
    if (!response?.ok) toast.error(t('settings.voice.page.stt.requestFailed'))
    setBusyId(null)
    look()
  }
  return {
    status,
    busyId,
    look,
    download: (id: string): void => void request(id, 'POST'),
    remove: (id: string): void => void request(id, 'DELETE'),
  }
}

export type SpeechModels = ReturnType<typeof useSpeechModels>
