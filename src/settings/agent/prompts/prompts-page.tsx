/*
 * Shows the selected prompt with an editor for each of its texts, and resets one text or all of
 * them to the built-in ones. The texts come from the overrides in the prompts store, with the
 * built-in text where there is none. Saving goes through the item edits of each block, whereas
 * resets go through `useChange`, which tracks whether one is running and reports its failure.
 * Every successful write puts the new overrides in the store, and the page follows from there.
 */
import { useEffect, useMemo, useState } from 'react'
import { explainFailure } from '../../../sessions/describe-failure'
import { getMagicPromptDefinition, type MagicPromptId } from '../../../config/magic-prompts'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import type { TranslationKey } from '../../../i18n/translate'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { Button } from '../../../ui/button'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { toast } from '../../../ui/toast'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PageProblem } from '../../../kit/settings/page-problem'
import { SettingsCard } from '../../../kit/settings/settings-card'
import { SaveNotice } from '../kit/editing/save-notice'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { LongText } from '../kit/fields/text-fields'
import { describePrompt, findMagicPromptPage, isVisiblePrompt, titleOfPrompt } from './prompt-pages'
import {
  loadMagicPrompts,
  resetEveryMagicPrompt,
  resetMagicPrompt,
  savedMagicPrompt,
  saveMagicPrompt,
  useMagicPromptsStore,
} from './prompts-store'

export function MagicPromptPage() {
  const { t } = useI18n()
  const { titleKey, group, command, blocks } = findMagicPromptPage(useMagicPromptsStore((state) => state.selectedPromptId))
  const overrides = useMagicPromptsStore((state) => state.overrides)
  // Counts just while there are no overrides: when a later load fails, the texts already known
  // stay on the page. With neither overrides nor a failure the page has no blocks yet.
  const hasFailed = useMagicPromptsStore((state) => state.hasFailed)
  useEffect(() => void loadMagicPrompts(), [])
  return (
    <SettingsPageFrame
      title={t(titleKey)}
      description={command ? t('settings.magicPrompts.page.description', { command }) : t(`settings.magicPrompts.page.${group}Description`)}
      headerEnd={overrides && <ResetAllButton count={Object.keys(overrides).length} />}
    >
      {overrides
        ? blocks.map((id) => <PromptBlock key={id} id={id} overrides={overrides} />)
        : hasFailed && <PageProblem text={t('settings.magicPrompts.page.toast.loadFailed')} onRetry={loadMagicPrompts} />}
    </SettingsPageFrame>
  )
}

/** Runs one change at a time, and tells when it failed. */
function useChange(): [isBusy: boolean, run: (change: () => Promise<void>, failure: TranslationKey) => Promise<void>] {
  // The state belongs to the component that calls this, so a running reset of one block doesn't
  // disable the buttons of another.
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  // Doesn't reject when the change fails, so callers can drop its promise. It doesn't refuse a
  // second call either: the buttons have to be disabled while `isBusy` is true.
  const run = async (change: () => Promise<void>, failure: TranslationKey) => {
    // Taken before the wait. If the runtime has been switched by the time the change fails, the
    // failure concerns the former one and isn't shown.
    const runtime = captureRuntime()
    setBusy(true)
    try {
      await change()
    } catch (error) {
      if (runtime.isCurrent()) toast.error(t(failure), { description: explainFailure(error) })
    }
    // Reached after a failure too, since the error has been caught; otherwise the button would
    // stay disabled.
    setBusy(false)
  }
  return [isBusy, run]
}

/**
 * `count` is the number of changed texts, not of pages: a page with both of its texts changed
 * counts as two. At zero there is nothing to reset and the button is disabled.
 */
function ResetAllButton({ count }: { count: number }) {
  const { t } = useI18n()
  const [isBusy, change] = useChange()
  const reset = async () => {
    const question = {
      title: t(`settings.magicPrompts.page.resetAllQuestion.${byCount(count, 'one', 'many')}`, { count }),
      message: t('settings.magicPrompts.page.resetAllWarning'),
      action: t('settings.magicPrompts.page.actions.resetAllOverrides'),
      destructive: true,
    }
    // The button becomes busy once the user has agreed, not while the question is open.
    if (await confirmQuestion.ask(question)) await change(resetEveryMagicPrompt, 'settings.magicPrompts.page.toast.resetFailed')
  }
  return (
    <span data-settings-item="magic-prompts.reset-overrides">
      <Button variant="outline" size="sm" disabled={isBusy || count === 0} onClick={() => void reset()}>
        {t('settings.magicPrompts.page.actions.resetAllOverrides')}
      </Button>
    </span>
  )
}

function PromptBlock({ id, overrides }: { id: MagicPromptId; overrides: Readonly<Record<string, string>> }) {
  const { t } = useI18n()
  const [isBusy, change] = useChange()
  // The keys are listed below the field in the form in which they are typed, so a key `name` shows
  // as `{{name}}`.
  const { placeholders } = getMagicPromptDefinition(id)
  const isVisible = isVisiblePrompt(id)
  const title = t(titleOfPrompt(id))
  const saved = savedMagicPrompt(overrides, id)
  // Depends on the text alone. Each load or save brings a new overrides object, but as long as
  // this text is the same, the edits keep the same stored object.
  const stored = useMemo(() => ({ text: saved }), [saved])
  const edits = useItemEdits({
    of: ['prompt', id],
    name: title,
    stored,
    lasting: ['text'],
    // `before` holds the text the change started from. `saveMagicPrompt` reads the overrides
    // afresh and compares: if the text there has become another one meanwhile, it throws rather
    // than overwrite it.
    async save({ text = '' }, before) {
      // Spaces alone count as empty. Instructions may be saved empty.
      if (isVisible && !text.trim()) throw new Error(t('settings.magicPrompts.page.validation.visiblePromptRequired'))
      await saveMagicPrompt(id, text, before.text ?? saved)
    },
  })
  const reset = async () => {
    const question = {
      title: t('settings.magicPrompts.page.resetQuestion'),
      message: t('settings.magicPrompts.page.resetWarning'),
      action: t('settings.magicPrompts.page.actions.resetToDefault'),
      destructive: true,
    }
    if (!(await confirmQuestion.ask(question))) return
    // Typed changes go before the reset, or they would still stand over the built-in text
    // afterwards. They are gone even if the reset then fails; answering no above keeps them.
    edits.drop()
    await change(() => resetMagicPrompt(id), 'settings.magicPrompts.page.toast.resetFailed')
  }
  return (
    <div className="pt-7 first:pt-0" onBlurCapture={edits.onBlurCapture}>
      <SaveNotice edits={edits} />
      <SettingsCard
        title={title}
        description={t(describePrompt(id))}
        settingsItem={`magic-prompts.${id}`}
        headerEnd={
          id in overrides && (
            <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void reset()}>
              {t('settings.magicPrompts.page.actions.resetToDefault')}
            </Button>
          )
        }
      >
        <LongText
          label={title}
          value={edits.values.text}
          className={`font-mono text-code ${isVisible ? 'min-h-16' : 'min-h-40'}`}
          onChange={(text) => edits.edit({ text })}
        />
        {placeholders.length > 0 && (
          <p className="px-3.5 py-2 text-meta text-muted-foreground">
            {t('settings.magicPrompts.page.placeholdersLabel')}{' '}
            <code dir="ltr" className="font-mono text-code">
              {placeholders.map(({ key }) => `{{${key}}}`).join(', ')}
            </code>
          </p>
        )}
      </SettingsCard>
    </div>
  )
}
