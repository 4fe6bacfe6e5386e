/*
 * Draws the microphone of a composer's footer and ties the composer to the dictation store. A
 * press notes the place and loads the code that starts a dictation; the store entry found for this
 * composer's target then turns the button off and brings in the panel. Effects do the rest: they
 * announce the composer while it is in sight, make dictations leave whose home is no longer shown,
 * and, while there is no dictation here, look for a recording left under this draft's key.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import type { Composer } from '../chat/composer/composer-types'
import { FooterButton } from '../chat/composer/footer/footer-button'
import { useI18n } from '../i18n/i18n-provider'
import { getRuntimeKey } from '../runtime/endpoint'
import { draftKey } from '../sessions/drafts/composer-drafts'
import { isNowhere } from '../sessions/drafts/content-place'
import { useSurfaceFrame } from '../shell/context-panel/context-surface-views'
import { getShortcutBinding } from '../shell/shortcuts/actions'
import { formatShortcutBinding } from '../shell/shortcuts/labels'
import { useUIStore } from '../shell/ui-store'
import { Icon } from '../ui/icons/icon'
import { LateView } from '../ui/late-view'
import { toast } from '../ui/toast'
import { placeOf } from './composer-place'
import { DictationStatus } from './dictation-status'
import { findDictation, isSpeaking, useDictationStore } from './dictation-store'
import { isDictationSupported } from './is-dictation-supported'
import { loadKeptRecordings } from './recordings-mark'
import { enterComposer } from './shown-composers'

const loadPanel = () => import('./dictation-panel').then((module) => module.DictationPanel)

/** The microphone in a composer's footer, and what shows of a dictation in the composer. */
export function ComposerDictationControl({ composer }: { composer: Composer }) {
  const { t } = useI18n()
  // State and not a ref: the card is found from the button, so the component has to render again
  // once the button is there.
  const [button, setButton] = useState<HTMLElement | null>(null)
  const { identity } = composer.target
  const key = draftKey(identity)
  const state = useDictationStore((dictations) => findDictation(dictations, composer.target))
  const shortcut = useUIStore(({ shortcutOverrides }) => formatShortcutBinding(getShortcutBinding('toggle_dictation', shortcutOverrides)))
  const card = button?.closest('section')

  // A chat in a panel stays as it is when the panel closes, or shows another tab. Nobody is recorded unseen.
  const { isInteractive: isInSight } = useSurfaceFrame()
  // Before the draft moves here, so that a dictation finds it again.
  useLayoutEffect(() => (isInSight ? enterComposer(composer) : undefined), [composer, isInSight])
  useEffect(
    () => () => {
      // The same composer may only be drawn anew.
      setTimeout(() => {
        // Goes through all dictations, not only this composer's, and spares those whose home is
        // shown by the time the timer runs.
        for (const { dictation } of Object.values(useDictationStore.getState())) if (!dictation.place.home.isShown()) dictation.leave()
      }, 0)
    },
    [key, isInSight],
  )

  // As an effect event it reads the newest composer and identity without restarting the search.
  // Once a recording has been taken, each way out has to let it go or hand it on.
  const goOnWithLeft = useEffectEvent(async (signal: AbortSignal) => {
    const recordings = await loadKeptRecordings()
    const left = await recordings?.takeLeftRecording(key, signal)
    if (!left) return
    // A failed load becomes null, and so ends in letGo() below.
    const module = await import('./dictation').catch(() => null)
    // What was said to one server never goes to another.
    if (!module || signal.aborted || identity.runtimeKey !== getRuntimeKey()) left.kept.letGo()
    else module.goOnWithRecording(composer, left)
  })
  const isFree = state === undefined
  useEffect(() => {
    if (!isFree || !isDictationSupported()) return undefined
    // One controller for each look: a new focus aborts the look before, and a recording that one
    // still brings is let go.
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
  }, [key, isFree])

  const isAnythingShown = !isNowhere(identity)
  useEffect(() => {
    // A failed load of either module ends in the empty handler, and without recordings the second
    // import is skipped.
    if (isAnythingShown)
      void loadKeptRecordings()
        .then((recordings) => recordings && import('./tell-unsent'))
        .then(
          (module) => module?.tellUnsentMessages(),
          () => {},
        )
  }, [isAnythingShown, identity.runtimeKey])

  const start = () => {
    // Taken at the press: while the script loads, the cursor or the draft may change.
    const place = placeOf(composer)
    import('./dictation').then(
      (module) => module.startDictation(place),
      () => toast.error(t('layout.view.loadFailed')),
    )
  }

  if (!isDictationSupported()) return null
  // Undefined without a dictation, false while somebody speaks, otherwise a sentence: 'uploading'
  // gives offAwaited, 'failed' gives offFailed. Only a sentence replaces the label and is shown as
  // a toast on a press.
  const whyOff = state && !isSpeaking(state) && t(state.status === 'failed' ? 'chat.dictation.offFailed' : 'chat.dictation.offAwaited')
  return (
    <>
      {/* Off, it can still say why. */}
      <FooterButton
        ref={setButton}
        label={whyOff || t('chat.dictation.start')}
        hint={whyOff ? undefined : shortcut}
        aria-disabled={!isFree || undefined}
        className="aria-disabled:pointer-events-auto aria-disabled:hover:bg-transparent"
        onClick={() => (isFree ? start() : whyOff && toast.info(whyOff))}
      >
        <Icon name="mic" />
      </FooterButton>
      {card && <DictationStatus composer={composer} card={card} />}
      {state && card && <LateView load={loadPanel} props={{ state, composer, card }} />}
    </>
  )
}
