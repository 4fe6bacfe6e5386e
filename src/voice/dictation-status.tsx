import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Composer } from '../chat/composer/composer-types'
import { getComposerText } from '../chat/composer/content/composer-texts'
import type { Translate } from '../i18n/translate'
import { useI18n } from '../i18n/i18n-provider'
import { translateNow } from '../i18n/translate-now'
import { toast } from '../ui/toast'
import { type DictationState, findDictation, useDictationStore } from './dictation-store'

/** What happens at the moment. */
export function describeProgress({ status, downloaded, isSilent, isToBeSent, isAfterShell }: DictationState, t: Translate): string {
  if (status === 'preparing') return t('chat.dictation.preparing')
  if (isToBeSent) return t('chat.dictation.toBeSent')
  if (downloaded !== null) return t('chat.dictation.downloadingModel', { percent: downloaded })
  if (status === 'recording') return t(isSilent ? 'chat.dictation.silent' : 'chat.dictation.listening')
  return t(isAfterShell ? 'chat.dictation.afterShell' : 'chat.dictation.processing')
}

/** Nobody would browse the page for it later. */
const timeToHear = 10_000

/** The same for screen readers. They only tell what changes in a place that was there before. */
export function DictationStatus({ composer: { target }, card }: { composer: Composer; card: HTMLElement }) {
  const { t } = useI18n()
  const state = useDictationStore((dictations) => findDictation(dictations, target))
  const [isInserted, setInserted] = useState(false)
  useEffect(() => {
    let isCalledOff = false
    return useDictationStore.subscribe((dictations, before) => {
      const [now, then] = [findDictation(dictations, target), findDictation(before, target)]
      if (now && then && now.isToBeSent !== then.isToBeSent) {
        // The end of the dictation and a failure take the sending back, too.
        queueMicrotask(() => {
          isCalledOff = !now.isToBeSent && findDictation(useDictationStore.getState(), target)?.status === 'uploading'
        })
      }
      if (now || !then) return
      const wasCalledOff = isCalledOff
      isCalledOff = false
      const readLength = () => getComposerText(target.identity).text.length
      const length = readLength()
      // The words come right after the end, if they do.
      queueMicrotask(() => {
        const isLonger = readLength() > length
        setInserted(isLonger)
        if (isLonger && wasCalledOff) toast.info(translateNow('chat.dictation.notSent'))
      })
    })
  }, [target])
  useEffect(() => {
    const timer = setTimeout(() => setInserted(false), timeToHear)
    return () => clearTimeout(timer)
  }, [isInserted])
  // Of a download every percent would be told.
  const downloaded = state?.downloaded == null ? null : state.downloaded - state.downloaded % 25
  const progress = state && state.status !== 'failed' && describeProgress({ ...state, downloaded }, t)
  return createPortal(<p role="status" className="sr-only">{progress ?? (isInserted && t('chat.dictation.inserted'))}</p>, card)
}
