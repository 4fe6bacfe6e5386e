import { useState } from 'react'
import { explainFailure } from '../../../sessions/describe-failure'
import { useRoutingStore } from '../../../config/models/routing-store'
import type { ClassifierEndpointDraft, ClassifierTestResult } from '../../../contract/routing'
import { useI18n } from '../../../i18n/i18n-provider'
import type { Translate } from '../../../i18n/translate'
import { Button } from '../../../ui/button'

type ClassifierTestButtonProps = {
  disabled?: boolean
  /** An endpoint that isn't saved yet; left out: the one in use. */
  draft?: () => ClassifierEndpointDraft
}

type Test = 'running' | { isGood: boolean; text: string } | null

export function ClassifierTestButton({ disabled = false, draft }: ClassifierTestButtonProps) {
  const { t } = useI18n()
  const [test, setTest] = useState<Test>(null)
  const isRunning = test === 'running'
  const run = async () => {
    setTest('running')
    try {
      const result = await useRoutingStore.getState().testClassifier(draft?.())
      setTest({ isGood: result.ok, text: describeResult(result, t) })
    } catch (error) {
      setTest({ isGood: false, text: t('settings.classification.test.failed', { error: explainFailure(error) }) })
    }
  }
  return (
    <>
      <span role="status" className="min-w-0 text-meta wrap-anywhere">
        {test && !isRunning && <span className={test.isGood ? 'text-success' : 'text-error'}>{test.text}</span>}
      </span>
      <Button variant="outline" size="sm" disabled={disabled || isRunning} onClick={() => void run()}>
        {t(isRunning ? 'settings.classification.test.running' : 'settings.classification.test.button')}
      </Button>
    </>
  )
}

function describeResult(result: ClassifierTestResult, t: Translate): string {
  if (result.ok) return t('settings.classification.test.ok', { model: result.model, ms: result.ms })
  const { reason, message = '', status = 0 } = result
  if (reason !== 'http') return t(`settings.classification.test.${reason}`, { error: message })
  if (status === 401 || status === 403) return t('settings.classification.test.keyRejected', { status })
  return t(status === 404 ? 'settings.classification.test.notFound' : 'settings.classification.test.http', { status })
}
