import { type FormEvent, useState } from 'react'
import { explainFailure } from '../../../sessions/describe-failure'
import { useRoutingStore } from '../../../config/models/routing-store'
import type { ClassifierEndpointDraft } from '../../../contract/routing'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { Input } from '../../../ui/input'
import { SecretField } from '../../../kit/settings/secret-field'
import { ClassifierTestButton } from './classifier-test'

/** A classifier of the user's own. The stored key is never read back: an empty field leaves it as it is, as long as the address stays. */
export function CustomClassifierEndpointForm({ onClose }: { onClose: () => void }) {
  const { t } = useI18n()
  const stored = useRoutingStore((state) => state.customEndpoint)
  const isInUse = useRoutingStore((state) => state.classifier?.selected === 'custom')
  const [url, setUrl] = useState(stored?.url ?? '')
  const [model, setModel] = useState(stored?.model ?? '')
  const [key, setKey] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const isComplete = url.trim() !== '' && model.trim() !== ''
  const isChanged = key !== '' || url !== (stored?.url ?? '') || model !== (stored?.model ?? '')

  const buildDraft = (): ClassifierEndpointDraft => ({ url: url.trim(), model: model.trim(), ...(key.trim() && { key: key.trim() }) })
  const carryOut = async (action: () => Promise<void>) => {
    setBusy(true)
    setError('')
    try {
      await action()
      onClose()
    } catch (failure) {
      setError(explainFailure(failure, t('settings.classification.custom.failed')))
      setBusy(false)
    }
  }
  const save = (event: FormEvent) => {
    event.preventDefault()
    const { setCustomEndpoint, setClassifierSource } = useRoutingStore.getState()
    if (isComplete && !isBusy) {
      void carryOut(async () => {
        await setCustomEndpoint(buildDraft())
        if (!isInUse) await setClassifierSource('custom')
      })
    }
  }
  const remove = async () => {
    const question = {
      title: t('settings.classification.custom.removeQuestion'),
      message: stored?.keyPresent ? t('settings.classification.custom.removeWarning') : undefined,
      action: t('settings.classification.custom.remove'),
      destructive: true,
    }
    if (await confirmQuestion.ask(question)) await carryOut(() => useRoutingStore.getState().clearCustomEndpoint())
  }

  const keyHint = !stored?.keyPresent ? 'placeholder' : url.trim() === stored.url ? 'replacePlaceholder' : 'againPlaceholder'
  const fields = [
    {
      label: t('settings.classification.custom.url.label'),
      value: url,
      set: setUrl,
      placeholder: 'http://localhost:11434/v1',
      type: 'url',
    },
    { label: t('settings.classification.custom.model.label'), value: model, set: setModel, placeholder: 'a-small-model' },
    {
      label: t('settings.classification.custom.key.label'),
      value: key,
      set: setKey,
      placeholder: t(`settings.classification.custom.key.${keyHint}`),
      isSecret: true,
    },
  ]
  return (
    <form noValidate data-unsaved={isChanged} className="flex flex-col gap-3 ps-6" onSubmit={save}>
      {fields.map(({ label, set, isSecret = false, ...field }, index) => {
        const Field = isSecret ? SecretField : Input
        return (
          <label key={label} className="flex flex-wrap items-center gap-x-3 gap-y-1 text-ui">
            <span className="w-20 text-muted-foreground">{label}</span>
            <Field
              autoFocus={index === 0}
              disabled={isBusy}
              dir="ltr"
              className="flex-[1_1_14rem]"
              onChange={(event: { target: { value: string } }) => set(event.target.value)}
              {...field}
            />
          </label>
        )
      })}
      {error && (
        <p role="alert" className="text-meta text-error">
          {error}
        </p>
      )}
      <div className="flex flex-wrap items-center justify-end gap-2">
        {stored && (
          <Button variant="ghost" size="sm" disabled={isBusy} className="me-auto" onClick={() => void remove()}>
            {t('settings.classification.custom.remove')}
          </Button>
        )}
        <ClassifierTestButton disabled={isBusy || !isComplete} draft={buildDraft} />
        <Button variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
          {t('dialog.common.actions.cancel')}
        </Button>
        <Button type="submit" size="sm" disabled={isBusy || !isComplete}>
          {t(isInUse ? 'settings.classification.custom.save' : 'settings.classification.custom.saveAndUse')}
        </Button>
      </div>
    </form>
  )
}
