/*
 * Shows how a model understood a prompt and lets the user send a reading, edit one, send the typed
 * text or ask again. The pending entry decides what is drawn, and the callbacks hand the chosen
 * text back to the owner. The one state kept here is which reading is being edited.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { Spinner } from '../../ui/spinner'
import type { PendingReadback } from './readback-store'
import { ReadbackReadingCard, ReadbackReadingEditor } from './reading-card'

type ReadbackPanelProps = {
  pending: PendingReadback
  readWritten(): string
  onAccept(text: string): void
  onRead(text: string): void
  onDismiss(): void
}

/**
 * One text key for each kind of result. While loading these are passed over, because the
 * placeholder result is of kind "none" and would read as a failure.
 */
const resultTexts = {
  ambiguous: 'chat.readback.question',
  single: 'chat.readback.singleIntro',
  none: 'chat.readback.unreadable',
  unconfigured: 'chat.readback.unconfigured',
  unavailable: 'chat.readback.unavailable',
  failed: 'chat.readback.failed',
} as const

export function ReadbackPanel({ pending, readWritten, onAccept, onRead, onDismiss }: ReadbackPanelProps) {
  const { t } = useI18n()
  const { result, status, originalText } = pending
  /** Whoever sees what was missing adds it to their text first. */
  const readTyped = () => readWritten() || originalText
  // An edit ends with the readings that it was begun on.
  const [edit, setEdit] = useState<{ result: unknown; index: number } | null>(null)
  // Compared by object identity: asking again stores a new result, so an edit of index 1 in the
  // old one gives null and can't open on the second reading of the new one.
  const editedIndex = edit?.result === result ? edit.index : null
  // Both kinds with readings become one list. The others give an empty list, which leaves out the
  // cards as well as the two buttons for the typed text.
  const readings = result.kind === 'ambiguous' ? result.readings : result.kind === 'single' ? [result.reading] : []

  return (
    <section aria-label={t('chat.readback.title')} className="flex flex-col gap-1.5 border-b px-3 pt-1.5 pb-2.5">
      <div className="flex items-center gap-2">
        {status === 'loading' ? <Spinner className="size-3.5" /> : <Icon name="chat-ai-3" className="size-3.5 text-muted-foreground" />}
        <span className="grow font-medium">{t('chat.readback.title')}</span>
        {readings.length > 0 && editedIndex === null && (
          <>
            <Button variant="ghost" size="sm" onClick={() => onAccept(readTyped())}>
              {t('chat.readback.sendAsTyped')}
            </Button>
            <Button variant="ghost" size="sm" onClick={() => onRead(readTyped())}>
              {t('chat.readback.regenerate')}
            </Button>
          </>
        )}
        <IconButton icon="close" label={t('chat.readback.closeAria')} className="-me-1" onClick={onDismiss} />
      </div>
      <p role="status" className="text-muted-foreground">
        {t(status === 'loading' ? 'chat.readback.loading' : resultTexts[result.kind])}
      </p>
      {readings.map((reading, index) =>
        index === editedIndex ? (
          <ReadbackReadingEditor key={index} reading={reading} onAccept={onAccept} onCancel={() => setEdit(null)} />
        ) : (
          <ReadbackReadingCard key={index} reading={reading} onAccept={onAccept} onStartEdit={() => setEdit({ result, index })} />
        ),
      )}
    </section>
  )
}
