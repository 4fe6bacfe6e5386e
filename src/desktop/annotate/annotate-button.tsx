/*
 * A toggle button that starts annotatePage on the tab and stops it through an abort signal. The
 * ref holds the running marking with its stop and its end, while isMarking mirrors it for display.
 * What was left without being added is offered back in an undo toast, which starts a new marking
 * from it.
 */
import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { offerUndo } from '../../kit/editor/offer-undo'
import { IconButton } from '../../ui/icon-button'
import type { PageTab } from '../browser/page-view/page-tab'
import { annotatePage, type LeftMarking } from './annotate-page'

/** Lets people show the agent what they mean. A second press leaves the marking. */
export function AnnotateButton({ tab, isDisabled }: { tab: PageTab; isDisabled: boolean }) {
  const { t } = useI18n()
  const [isMarking, setMarking] = useState(false)
  const marking = useRef<{ stop: AbortController; end: Promise<void> } | null>(null)
  useEffect(() => () => marking.current?.stop.abort(), [])

  const begin = (left?: LeftMarking) => {
    const stop = new AbortController()
    // mark clears the ref only after its first await, so this assignment comes before that even
    // when annotatePage returns at once.
    marking.current = { stop, end: mark(stop.signal, left) }
    setMarking(true)
  }
  const mark = async (signal: AbortSignal, left?: LeftMarking) => {
    const leftNow = await annotatePage(tab, signal, t, left)
    marking.current = null
    setMarking(false)
    if (leftNow) offerUndo('inlineComment.toast.discarded', () => void goOn(leftNow))
  }
  const goOn = async (left: LeftMarking) => {
    marking.current?.stop.abort()
    // The old marking sets the ref to null as it ends. Beginning earlier would let it wipe out the
    // new one.
    await marking.current?.end
    begin(left)
  }
  return (
    <IconButton
      icon="markup"
      label={t('contextPanel.browser.annotate.toggle')}
      aria-pressed={isMarking}
      disabled={isDisabled && !isMarking}
      className="aria-pressed:bg-active aria-pressed:text-foreground"
      onClick={() => (marking.current ? marking.current.stop.abort() : begin())}
    />
  )
}
