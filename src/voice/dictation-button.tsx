/*
 * Offers a microphone for a small field and, once pressed, swaps it for the progress of one
 * dictation. The recording code is loaded at a press; the dictation it creates has its own store,
 * which both components here follow. When that store reaches 'over' the microphone comes back, and
 * when the field goes away the dictation is told through leaveField().
 */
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

/**
 * Stands in for a store until there is a dictation. Being one constant function, it doesn't make
 * React subscribe anew at each render.
 */
const hearNothing = () => () => {}

/** A microphone for a small field. `onTranscript` may come after the field is gone. */
export function DictationButton({ onTranscript }: { onTranscript(text: string): void }) {
  const { t } = useI18n()
  const isEnabled = useConfigStore((config) => config.dictationEnabled)
  const [dictation, setDictation] = useState<FieldDictation | null>(null)
  // The same dictation as in the state, but readable at once: the cleanup and a waiting start()
  // would otherwise see the value from the render they were made in.
  const latest = useRef<FieldDictation | null>(null)
  const isGone = useRef(false)
  useEffect(() => {
    // Strict Mode runs the cleanup once and then this effect again on the same refs; without the
    // reset every later start() would return early.
    isGone.current = false
    return () => {
      isGone.current = true
      latest.current?.leaveField()
    }
  }, [])
  // The snapshot is a boolean, so the ticking seconds don't redraw this component, only a change
  // to or from 'over'.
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
      // Set without an await after the check: of two presses during the load, the second to resume
      // finds this one.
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
  const { status, seconds, downloaded, trouble } = useStore(dictation.store)
  const isRecording = status === 'recording'
  // Also decides what the buttons do: while it holds, close cancels and check can finish;
  // afterwards close calls giveUp(), and check is gone.
  const isSpeaking = isRecording || status === 'preparing'
  // Only null means that nothing is downloading, so 0 percent still gets its text.
  const download = downloaded === null ? null : t('chat.dictation.downloadingModel', { percent: downloaded })
  const name = isSpeaking ? (isRecording ? 'chat.dictation.listening' : 'chat.dictation.preparing') : 'chat.dictation.processing'
  return (
    <>
      <span role="group" aria-label={t(name)} className="flex items-center gap-1.5 px-1 text-meta text-muted-foreground">
        {isSpeaking && (
          <span className={`size-2 shrink-0 rounded-full bg-error ${!isRecording || seconds % 2 === 1 ? 'waiting-dim' : ''}`} />
        )}
        {status === 'uploading' && <Spinner className="size-3.5 shrink-0" />}
        {trouble ? (
          <span role="alert" className={`max-w-44 ${status === 'failed' ? 'text-error' : 'text-warning'}`}>
            {trouble} {t(isSpeaking ? 'chat.dictation.goesOn' : 'chat.dictation.kept')}
          </span>
        ) : download ? (
          <span className="max-w-44">{download}</span>
        ) : (
          isSpeaking && <DictationLevelMeter dictation={dictation} className="h-4 w-12" />
        )}
        {isSpeaking && (
          <span className="tabular-nums">
            {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
          </span>
        )}
      </span>
      {status === 'failed' && <IconButton icon="refresh" label={t('common.tryAgain')} onClick={() => void dictation.retry()} />}
      <IconButton icon="close" label={t('chat.dictation.cancel')} onClick={() => (isSpeaking ? dictation.cancel() : dictation.giveUp())} />
      {isSpeaking && (
        <IconButton
          icon="check"
          className="text-primary"
          label={t('chat.dictation.insert')}
          disabled={!isRecording}
          onClick={() => void dictation.finish()}
        />
      )}
    </>
  )
}
