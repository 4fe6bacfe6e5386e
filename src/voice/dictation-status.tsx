import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Composer } from '../chat/composer/composer-types'
import { getComposerText } from '../chat/composer/content/composer-texts'
import type { Translate } from '../i18n/translate'
import { useI18n } from '../i18n/i18n-provider'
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

/** The state of a dictation for screen readers. They only tell what changes in a place that was there before. */
export function DictationStatus({ composer: { target }, card }: { composer: Composer; card: HTMLElement }) {
  const { t } = useI18n()
  const state = useDictationStore((dictations) => findDictation(dictations, target))
  const [isInserted, setInserted] = useState(false)
  useEffect(() => {
    return useDictationStore.subscribe((dictations, before) => {
      if (findDictation(dictations, target) || !findDictation(before, target)) return
      const readLength = () => getComposerText(target.identity).text.length
      const length = readLength()
      // The words come right after the end, if they do.
      queueMicrotask(() => setInserted(readLength() > length))
    })
  }, [target])
  useEffect(() => {
    const timer = setTimeout(() => setInserted(false), timeToHear)
    return () => clearTimeout(timer)
  }, [isInserted])
  // Of a download every percent would be told.
  const downloaded = state?.downloaded == null ? null : state.downloaded - (state.downloaded % 25)
  const progress = state && state.status !== 'failed' && describeProgress({ ...state, downloaded }, t)
  // Beside the text, not around it: every place that React draws into by itself listens to all keys that come through it.
  const place = card.querySelector('[data-below-text]') ?? card
  return createPortal(
    <p role="status" className="sr-only">
      {progress ?? (isInserted && t('chat.dictation.inserted'))}
    </p>,
    place,
  )
}
