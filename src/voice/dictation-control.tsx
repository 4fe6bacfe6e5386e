import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Composer } from '../chat/composer/composer-types'
import { FooterButton } from '../chat/composer/footer/footer-button'
import { useI18n } from '../i18n/i18n-provider'
import { getShortcutBinding } from '../shell/shortcuts/actions'
import { formatShortcutBinding } from '../shell/shortcuts/labels'
import { useUIStore } from '../shell/ui-store'
import { Icon } from '../ui/icons/icon'
import { LateView } from '../ui/late-view'
import { toast } from '../ui/toast'
import { placeKey, placeOf, shownComposers } from './composer-place'
import { useDictationStore } from './dictation-store'
import { isDictationSupported } from './is-dictation-supported'
import { takeLeftRecording } from './kept-recordings'

const loadPanel = () => import('./dictation-panel').then((module) => module.DictationPanel)

/** The microphone in a composer's footer, and what covers the composer while somebody speaks. */
export function ComposerDictationControl({ composer }: { composer: Composer }) {
  const { t } = useI18n()
  const [button, setButton] = useState<HTMLElement | null>(null)
  const key = placeKey(composer.target)
  const state = useDictationStore((dictations) => dictations[key])
  const shortcut = useUIStore(({ shortcutOverrides }) => formatShortcutBinding(getShortcutBinding('toggle_dictation', shortcutOverrides)))
  const card = button?.closest('section')

  useEffect(() => {
    shownComposers.set(key, composer)
    return () => {
      if (shownComposers.get(key) === composer) shownComposers.delete(key)
    }
  }, [key, composer])
  useEffect(() => () => {
    // The same composer may only be drawn anew.
    setTimeout(() => !shownComposers.has(key) && useDictationStore.getState()[key]?.dictation.leave(), 0)
  }, [key])

  const goOnWithLeft = useEffectEvent(async (signal: AbortSignal) => {
    const left = await takeLeftRecording(key, signal)
    if (!left) return
    const module = await import('./dictation').catch(() => null)
    if (!module || signal.aborted) left.kept.letGo()
    else module.goOnWithRecording(placeOf(composer), left)
  })
  useEffect(() => {
    if (!isDictationSupported()) return undefined
    let looking = new AbortController()
    const look = () => {
      looking.abort()
      looking = new AbortController()
      void goOnWithLeft(looking.signal)
    }
    look()
    // Another window may have been closed.
    window.addEventListener('focus', look)
    return () => {
      looking.abort()
      window.removeEventListener('focus', look)
    }
  }, [key])

  const start = () => {
    const place = placeOf(composer)
    import('./dictation').then((module) => module.startDictation(place), () => toast.error(t('layout.view.loadFailed')))
  }

  if (!isDictationSupported()) return null
  return (
    <>
      <FooterButton ref={setButton} label={t('chat.dictation.start')} hint={shortcut} disabled={state !== undefined} onClick={start}>
        <Icon name="mic" />
      </FooterButton>
      {state && card && createPortal(<LateView load={loadPanel} props={{ state, composer }} />, card)}
    </>
  )
}
