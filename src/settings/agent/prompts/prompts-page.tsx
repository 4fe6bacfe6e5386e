import { useEffect, useState } from 'react'
import { describeFailure } from '../../../config/describe-failure'
import { getMagicPromptDefinition, type MagicPromptId } from '../../../config/magic-prompts'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { Button } from '../../../ui/button'
import { useConfirmDialog } from '../../../ui/dialogs/confirm-dialog'
import { Textarea } from '../../../ui/textarea'
import { toast } from '../../../ui/toast'
import { SettingsPageFrame } from '../../kit/page-frame'
import { SettingsCard } from '../../preferences/preference-section'
import { findMagicPromptPage, isVisiblePrompt } from './prompt-pages'
import {
  loadMagicPrompts, resetEveryMagicPrompt, resetMagicPrompt, savedMagicPrompt, saveMagicPrompt, typeMagicPrompt, undoMagicPrompt,
  useMagicPromptsStore,
} from './prompts-store'

export function MagicPromptPage() {
  const { t } = useI18n()
  const { titleKey, command, blocks } = findMagicPromptPage(useMagicPromptsStore((state) => state.selectedPromptId))
  const overrides = useMagicPromptsStore((state) => state.overrides)
  const hasFailed = useMagicPromptsStore((state) => state.hasFailed)
  const hasDrafts = useMagicPromptsStore((state) => Object.keys(state.drafts).length > 0)
  useEffect(() => void loadMagicPrompts(), [])
  return (
    <SettingsPageFrame
      title={t(titleKey)}
      description={t('settings.magicPrompts.page.description', { command })}
      headerEnd={overrides && <ResetAllButton count={Object.keys(overrides).length} />}
    >
      {overrides ? (
        <div data-unsaved={hasDrafts}>{blocks.map((id) => <PromptBlock key={id} id={id} overrides={overrides} />)}</div>
      ) : hasFailed && (
        <div role="alert" className="flex items-center gap-4 text-ui text-muted-foreground">
          {t('settings.magicPrompts.page.toast.loadFailed')}
          <Button variant="outline" size="sm" onClick={() => void loadMagicPrompts()}>{t('settings.magicPrompts.page.retry')}</Button>
        </div>
      )}
    </SettingsPageFrame>
  )
}

/** Runs one change at a time, and tells when it failed. */
function useChange(): [isBusy: boolean, run: (change: () => Promise<void>, failure: TranslationKey) => Promise<void>] {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const run = async (change: () => Promise<void>, failure: TranslationKey) => {
    const runtime = captureRuntime()
    setBusy(true)
    try {
      await change()
    } catch (error) {
      if (runtime.isCurrent()) toast.error(t(failure), { description: describeFailure(error) })
    }
    setBusy(false)
  }
  return [isBusy, run]
}

function ResetAllButton({ count }: { count: number }) {
  const { t } = useI18n()
  const { confirm, dialog } = useConfirmDialog()
  const [isBusy, change] = useChange()
  const reset = async () => {
    const question = {
      title: t(`settings.magicPrompts.page.resetAllQuestion.${count === 1 ? 'one' : 'many'}`, { count }),
      message: t('settings.magicPrompts.page.resetAllWarning'),
      action: t('settings.magicPrompts.page.actions.resetAllOverrides'),
      destructive: true,
    }
    if (await confirm(question)) await change(resetEveryMagicPrompt, 'settings.magicPrompts.page.toast.resetFailed')
  }
  return (
    <span data-settings-item="magic-prompts.reset-overrides">
      <Button variant="outline" size="sm" disabled={isBusy || count === 0} onClick={() => void reset()}>
        {t('settings.magicPrompts.page.actions.resetAllOverrides')}
      </Button>
      {dialog}
    </span>
  )
}

function PromptBlock({ id, overrides }: { id: MagicPromptId; overrides: Readonly<Record<string, string>> }) {
  const { t } = useI18n()
  const draft = useMagicPromptsStore((state) => state.drafts[id])
  const { confirm, dialog } = useConfirmDialog()
  const [isBusy, change] = useChange()
  const { description, placeholders } = getMagicPromptDefinition(id)
  const isVisible = isVisiblePrompt(id)
  const isChanged = draft !== undefined
  const isOwn = id in overrides
  const text = draft ?? savedMagicPrompt(overrides, id)
  const isMissing = isVisible && text.trim() === ''
  const status = isChanged ? 'unsavedChanges' : isOwn ? 'usingSavedOverride' : 'usingBuiltinDefault'
  const title = t(isVisible ? 'settings.magicPrompts.page.visible.title' : 'settings.magicPrompts.page.instructions.title')
  const reset = async () => {
    const question = {
      title: t('settings.magicPrompts.page.resetQuestion'),
      message: t('settings.magicPrompts.page.resetWarning'),
      action: t('settings.magicPrompts.page.actions.resetToDefault'),
      destructive: true,
    }
    if (await confirm(question)) await change(() => resetMagicPrompt(id), 'settings.magicPrompts.page.toast.resetFailed')
  }
  return (
    <SettingsCard title={title} description={description} settingsItem={`magic-prompts.${id}`}>
      <div className="flex flex-col gap-3 p-3.5">
        <Textarea
          aria-label={title}
          hasError={isMissing}
          value={text}
          className={isVisible ? undefined : 'min-h-72 font-mono text-code leading-5'}
          onChange={(event) => typeMagicPrompt(id, event.target.value)}
        />
        {placeholders.length > 0 && (
          <p className="text-meta text-muted-foreground">
            {t('settings.magicPrompts.page.placeholdersLabel')}{' '}
            <code dir="ltr" className="font-mono text-code">{placeholders.map(({ key }) => `{{${key}}}`).join(', ')}</code>
          </p>
        )}
        <div className="flex flex-wrap items-center justify-end gap-2">
          <span role="status" className={`grow text-meta ${isMissing ? 'text-error' : 'text-muted-foreground'}`}>
            {t(isMissing ? 'settings.magicPrompts.page.validation.visiblePromptRequired' : `settings.magicPrompts.page.status.${status}`)}
          </span>
          {isOwn && !isChanged && (
            <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void reset()}>{t('settings.magicPrompts.page.actions.resetToDefault')}</Button>
          )}
          {isChanged && (
            <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => undoMagicPrompt(id)}>{t('settings.magicPrompts.page.actions.undo')}</Button>
          )}
          <Button
            size="sm"
            disabled={!isChanged || isBusy || isMissing}
            onClick={() => void change(() => saveMagicPrompt(id), 'settings.magicPrompts.page.toast.saveFailed')}
          >
            {t('settings.magicPrompts.page.actions.save')}
          </Button>
        </div>
      </div>
      {dialog}
    </SettingsCard>
  )
}
