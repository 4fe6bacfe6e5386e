import { type ReactNode, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { type Draft, mayDiscardDraft } from './drafts'

type DraftActionsProps = {
  isReady: boolean
  /** Rejects with a text for the user; the draft then stays. */
  onCreate(): Promise<unknown>
  onDiscard(): void
  /** Once somebody has worked on it, discarding asks. */
  draft?: Draft
  /** The fields. What would be typed into them while the item is made would be lost. */
  children?: ReactNode
}

/** The page of a new item: its fields, and what ends it. */
export function DraftActions({ isReady, onCreate, onDiscard, draft = null, children }: DraftActionsProps) {
  const { t } = useI18n()
  const [isRunning, setRunning] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const create = async () => {
    setRunning(true)
    setProblem(null)
    try {
      await onCreate()
    } catch (error) {
      setProblem(error instanceof Error ? error.message : String(error))
    } finally {
      setRunning(false)
    }
  }
  const discard = async () => {
    if (await mayDiscardDraft(draft, t)) onDiscard()
  }
  return (
    <>
      <fieldset disabled={isRunning} className="contents">{children}</fieldset>
      <div className="flex flex-wrap items-center gap-2 pt-6">
        <Button disabled={!isReady || isRunning} onClick={() => void create()}>
          {t(isRunning ? 'settings.common.actions.saving' : 'settings.common.actions.create')}
        </Button>
        <Button variant="ghost" disabled={isRunning} onClick={() => void discard()}>{t('settings.item.discardDraft')}</Button>
        {problem && <p role="alert" className="basis-full text-ui text-error">{problem}</p>}
      </div>
    </>
  )
}
