/*
 * Picks at most one notice for the state of a text that is being kept. Nothing is shown while it
 * is saved or merely waiting to be saved; too long and empty only inform, while the other states
 * offer buttons that act on `kept` or call onSaveAsNew. The branches return one by one, and
 * whatever status is left at the end is drawn as a clash, so a new status needs its own branch
 * before that.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { ConfirmingButton } from '../../ui/dialogs/confirming-button'
import { PanelNotice } from '../../ui/panel-notice'
import type { KeptText, KeptTextState } from '../context/kept-text'

/** Says why a text is not saved, and what to do about it. Stands below the text, which must not move while somebody writes. */
export function KeptTextNotice({
  kept,
  text,
  status,
  theirs,
  onSaveAsNew,
}: KeptTextState & { kept: KeptText; onSaveAsNew?(text: string): void }) {
  const { t } = useI18n()
  if (status === 'saved' || status === 'unsaved') return null
  // The measure comes from the place of the text, as each kind has its own limits; its count and
  // longest fill the message.
  if (status === 'long') {
    return (
      <PanelNotice side="bottom" tone="warning" role="status">
        {t('rightSidebar.contextNotesTodo.text.tooLong', kept.place.measure(text))}
      </PanelNotice>
    )
  }
  if (status === 'empty')
    return (
      <PanelNotice side="bottom" role="status">
        {t('rightSidebar.contextNotesTodo.text.empty')}
      </PanelNotice>
    )
  const button = (label: string, act: () => void) => (
    <ConfirmingButton question={status} variant="outline" size="xs" onClick={act}>
      {label}
    </ConfirmingButton>
  )
  if (status === 'gone') {
    // Without onSaveAsNew the notice has no button.
    const actions = onSaveAsNew && button(t('rightSidebar.contextNotesTodo.text.saveAsNew'), () => onSaveAsNew(text))
    return <PanelNotice side="bottom" tone="warning" role="alert" title={t('rightSidebar.contextNotesTodo.text.gone')} actions={actions} />
  }
  if (status === 'failed') {
    const actions = button(t('rightSidebar.contextNotesTodo.text.retry'), () => void kept.flush())
    return (
      <PanelNotice side="bottom" tone="failure" role="alert" title={t('rightSidebar.contextNotesTodo.text.failed')} actions={actions}>
        {t('rightSidebar.contextNotesTodo.text.failedHint')}
      </PanelNotice>
    )
  }
  // Either side can win. Their text is shown below, so that the user sees what would be taken;
  // when it is empty, a message stands there instead.
  const actions = (
    <>
      {button(t('rightSidebar.contextNotesTodo.text.keepMine'), () => kept.settle('mine'))}
      {button(t('rightSidebar.contextNotesTodo.text.takeTheirs'), () => kept.settle('theirs'))}
    </>
  )
  return (
    <PanelNotice side="bottom" tone="warning" role="alert" title={t('rightSidebar.contextNotesTodo.text.clash')} actions={actions}>
      {t('rightSidebar.contextNotesTodo.text.clashHint')}
      <p dir="auto" className="mt-1 max-h-32 overflow-y-auto border-s-2 ps-2 whitespace-pre-wrap text-foreground">
        {theirs || t('rightSidebar.contextNotesTodo.text.clashGone')}
      </p>
    </PanelNotice>
  )
}
