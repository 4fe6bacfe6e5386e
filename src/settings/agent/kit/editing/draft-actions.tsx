import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { explainFailure } from '../../../../sessions/describe-failure'
import { isTextEntryTarget } from '../../../../ui/text-entry'
import { toast } from '../../../../ui/toast'
import { focusWhenThere } from '../../../view/use-focus-on-arrival'
import { type Draft, isTouchedDraft, mayDiscardDraft } from './drafts'
import { SaveBar } from './save-bar'

type DraftActionsProps = {
  /** What is missing still. It is said once somebody tries to create the item. */
  problem: string | null
  /** Rejects with a text for the user; the draft then stays. */
  onCreate(): Promise<unknown>
  onDiscard(): void
  draft: Draft
  /** Somebody has worked on it: discarding asks. Left out: as its fields tell. */
  isTouched?: boolean
  /** The fields. What would be typed into them while the item is made would be lost. */
  children?: ReactNode
}

/** The page of a new item: its fields, and what ends it. */
export function DraftActions({ problem, onCreate, onDiscard, draft, isTouched = isTouchedDraft(draft), children }: DraftActionsProps) {
  const { t } = useI18n()
  const [isRunning, setRunning] = useState(false)
  const [isTried, setTried] = useState(false)
  const [failure, setFailure] = useState<string | null>(null)
  const fields = useRef<HTMLFieldSetElement>(null)
  useFirstFieldFocus(fields, !isTouched)
  const create = async () => {
    setTried(true)
    setFailure(null)
    if (problem || isRunning) return
    const view = fields.current?.closest<HTMLElement>('[data-settings-view]')
    setRunning(true)
    try {
      await onCreate()
      // The button that was pressed is gone with this page: the keyboard goes on with the next one.
      if (view) setTimeout(() => document.activeElement === document.body && focusWhenThere(view, '[data-settings-page-heading]'))
    } catch (error) {
      const reason = explainFailure(error)
      // Whoever has gone on to another page hears of it there.
      if (fields.current) setFailure(reason)
      else toast.error(t('settings.item.notCreatedReason', { name: draft?.name ?? '' }), { description: reason })
    } finally {
      setRunning(false)
    }
  }
  const discard = async () => {
    if (!isTouched || (await mayDiscardDraft(draft, t))) onDiscard()
  }
  return (
    <div data-unsaved={isTouched && 'kept'}>
      <fieldset ref={fields} data-new-item="" disabled={isRunning} className="contents">
        {children}
      </fieldset>
      <SaveBar
        isDraft
        action={t('settings.common.actions.create')}
        isSaving={isRunning}
        problem={(isTried && problem) || failure}
        onSave={() => void create()}
        onDiscard={() => void discard()}
      />
    </div>
  )
}

type FirstField = HTMLInputElement | HTMLTextAreaElement

/** For a button that begins an item: one that was begun before may be on its page already. */
export function returnToNewItem(button: HTMLElement): void {
  const view = button.closest('[data-settings-view]')
  const field = view?.querySelector<FirstField>('[data-new-item] :is(input, textarea)')
  if (!field || matchMedia('(pointer: coarse)').matches) return
  field.focus()
  field.select()
}

/** Whoever has begun an item goes on with writing it. A name that was given by itself is typed over. */
function useFirstFieldFocus(fields: RefObject<HTMLFieldSetElement | null>, isFresh: boolean): void {
  const isWanted = useRef(isFresh)
  useEffect(() => {
    if (!isWanted.current) return
    const field = fields.current?.querySelector<FirstField>('input, textarea')
    const isTouch = matchMedia('(pointer: coarse)').matches
    field?.addEventListener(isTouch ? 'click' : 'focus', () => field.select(), { once: true })
    // On a phone the keyboard would cover the page, so they begin by a tap. Who is writing elsewhere isn't interrupted.
    if (!isTouch && !isTextEntryTarget(document.activeElement)) field?.focus({ preventScroll: true })
  }, [fields])
}
