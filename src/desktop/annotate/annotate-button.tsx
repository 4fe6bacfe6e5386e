import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { IconButton } from '../../ui/icon-button'
import type { PageTab } from '../browser/page-view/page-tab'
import { annotatePage } from './annotate-page'

/** Lets people show the agent what they mean. A second press leaves the marking. */
export function AnnotateButton({ tab, isDisabled }: { tab: PageTab; isDisabled: boolean }) {
  const { t } = useI18n()
  const [isMarking, setMarking] = useState(false)
  const marking = useRef<AbortController | null>(null)
  useEffect(() => () => marking.current?.abort(), [])

  const toggle = async () => {
    if (marking.current) return marking.current.abort()
    const started = new AbortController()
    marking.current = started
    setMarking(true)
    await annotatePage(tab, started.signal, t)
    marking.current = null
    setMarking(false)
  }
  return (
    <IconButton
      icon="markup"
      label={t('contextPanel.browser.annotate.toggle')}
      aria-pressed={isMarking}
      disabled={isDisabled && !isMarking}
      className="aria-pressed:bg-active aria-pressed:text-foreground"
      onClick={() => void toggle()}
    />
  )
}
