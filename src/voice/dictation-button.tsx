import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { useStore } from 'zustand'
import { useConfigStore } from '../config/config-store'
import { useI18n } from '../i18n/i18n-provider'
import { IconButton } from '../ui/icon-button'
import { Spinner } from '../ui/spinner'
import { toast } from '../ui/toast'
import type { FieldDictation } from './field-dictation'
import { isDictationSupported } from './is-dictation-supported'
import { DictationLevelMeter } from './level-meter'

const hearNothing = () => () => {}

/** A microphone for a small field. `onTranscript` may come after the field is gone. */
export function DictationButton({ onTranscript }: { onTranscript(text: string): void }) {
  const { t } = useI18n()
  const isEnabled = useConfigStore((config) => config.dictationEnabled)
  const [dictation, setDictation] = useState<FieldDictation | null>(null)
  const latest = useRef<FieldDictation | null>(null)
  const isGone = useRef(false)
  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
      latest.current?.leave()
    }
  }, [])
  const isOver = useSyncExternalStore(
    dictation?.store.subscribe ?? hearNothing,
    () => !dictation || dictation.store.getState().status === 'over',
  )
  if (!isEnabled || !isDictationSupported()) return null

  const start = async () => {
    try {
      const module = await import('./field-dictation')
      // Whoever has gone on while the script was loaded must not be recorded, and a second press begins no second one.
      if (isGone.current || (latest.current && latest.current.store.getState().status !== 'over')) return
      latest.current = new module.FieldDictation(onTranscript)
      setDictation(latest.current)
    } catch {
      toast.error(t('layout.view.loadFailed'))
    }
  }
  if (!dictation || isOver) return <IconButton icon="mic" label={t('chat.dictation.start')} onClick={() => void start()} />
  return <DictationProgress dictation={dictation} />
}

function DictationProgress({ dictation }: { dictation: FieldDictation }) {
  const { t } = useI18n()
  const { status, seconds, downloaded } = useStore(dictation.store)
  if (status === 'uploading') {
    return (
      <span role="status" className="flex items-center px-1.5">
        <Spinner className="size-3.5" />
        <span className="sr-only">{t('chat.dictation.processing')}</span>
      </span>
    )
  }
  const isRecording = status === 'recording'
  return (
    <>
      <span
        role="group"
        aria-label={t(isRecording ? 'chat.dictation.listening' : 'chat.dictation.preparing')}
        className="flex items-center gap-1.5 px-1 text-meta text-muted-foreground"
      >
        <span className={`size-2 shrink-0 rounded-full bg-error ${!isRecording || seconds % 2 === 1 ? 'waiting-dim' : ''}`} />
        {downloaded === null ? (
          <DictationLevelMeter dictation={dictation} className="h-4 w-12" />
        ) : (
          <span>{t('chat.dictation.downloadingModel', { percent: downloaded })}</span>
        )}
        <span className="tabular-nums">
          {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
        </span>
      </span>
      <IconButton icon="close" label={t('chat.dictation.cancel')} onClick={() => dictation.cancel()} />
      <IconButton
        icon="check"
        className="text-primary"
        label={t('chat.dictation.insert')}
        disabled={!isRecording}
        onClick={() => void dictation.finish()}
      />
    </>
  )
}
