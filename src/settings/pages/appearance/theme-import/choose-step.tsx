/*
 * Lets the user pick from the candidates and imports the picked ones one after another. What can
 * be picked is worked out anew on each render from the candidates and the theme store, so a saved
 * theme leaves the offer without further bookkeeping. A single candidate skips the choosing: it
 * counts as selected, is activated on import, and success closes the dialog. With several, the
 * step stays open after saving.
 */
import { useState } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { captureRuntime } from '../../../../runtime/runtime-guard'
import { importTheme } from '../../../../theme/custom-themes'
import { isSameTheme, type ThemeCandidate } from '../../../../theme/editor-themes/theme-candidates'
import { ThemeImportError } from '../../../../theme/theme-import-error'
import { useThemeStore } from '../../../../theme/theme-store'
import { Button } from '../../../../ui/button'
import { DialogFooter } from '../../../../ui/dialogs/dialog'
import { Spinner } from '../../../../ui/spinner'
import { toast } from '../../../../ui/toast'
import { CandidateList } from './candidate-list'
import { StepHeader } from './step-header'
import { ThemeErrorText } from './theme-file-field'

type ChooseStepProps = {
  /** Left out where the one theme says it all. */
  title?: string
  candidates: readonly ThemeCandidate[]
  onBack: () => void
  onClose: () => void
}

/** Shows the themes, and saves the chosen ones. A single one is used at once. */
export function ChooseStep({ title, candidates, onBack, onClose }: ChooseStepProps) {
  const { t } = useI18n()
  const customThemes = useThemeStore((state) => state.customThemes)
  const isInstalled = (candidate: ThemeCandidate) =>
    candidate.status === 'ready' && customThemes.some((theme) => isSameTheme(theme, candidate.definition))
  const offered = candidates.filter((candidate) => candidate.status === 'ready' && !isInstalled(candidate))
  const isSingle = candidates.length === 1
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  // For a single theme chosen stays empty, and the theme is selected unless it is installed.
  // Filtering offered and not candidates means that a key left in chosen after its theme was saved
  // is not imported again.
  const selected = isSingle ? offered : offered.filter(({ key }) => chosen.has(key))
  const areAllSelected = selected.length === offered.length
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<ThemeImportError | null>(null)

  // Starts from the set as rendered, so two calls for the same key before the next render give the
  // same result. With an updater function the second would undo the first, and a card and its
  // checkbox both call this.
  const toggle = (key: string) => setChosen(new Set(chosen.has(key) ? [...chosen].filter((other) => other !== key) : [...chosen, key]))

  async function add(): Promise<void> {
    setBusy(true)
    setError(null)
    let failure: ThemeImportError | null = null
    // Taken once before the loop, so each theme is checked against the runtime in which the import
    // began, however long the earlier ones took.
    const runtime = captureRuntime()
    for (const candidate of selected) {
      // Narrows the type so that definition can be read; selected holds ready candidates already.
      if (candidate.status !== 'ready') continue
      try {
        runtime.assertCurrent()
        await importTheme(candidate.definition, { activate: isSingle })
      } catch (thrown) {
        // The loop goes on after a failure: if the second of three themes fails, the third is
        // still tried. The last failure is the one that is kept.
        failure = thrown instanceof ThemeImportError ? thrown : new ThemeImportError('save')
      }
    }
    setBusy(false)
    if (failure) return setError(failure)
    toast.success(isSingle ? t('settings.themeImport.success', { name: candidates[0]?.name ?? '' }) : t('settings.themeImport.complete'))
    if (isSingle) onClose()
  }

  return (
    <>
      <StepHeader title={title} isDisabled={isBusy} onBack={onBack}>
        {!isSingle && offered.length > 1 && (
          <Button
            variant="ghost"
            size="sm"
            disabled={isBusy}
            onClick={() => setChosen(new Set(areAllSelected ? [] : offered.map(({ key }) => key)))}
          >
            {t(areAllSelected ? 'settings.themeImport.deselectAll' : 'settings.themeImport.selectAll')}
          </Button>
        )}
      </StepHeader>
      <div className="max-h-[55dvh] min-h-0 overflow-y-auto">
        <CandidateList
          candidates={candidates}
          isInstalled={isInstalled}
          selected={chosen}
          isBusy={isBusy}
          onToggle={isSingle ? undefined : toggle}
        />
      </div>
      {error && (
        <p role="alert" className="text-error">
          {isSingle ? <ThemeErrorText error={error} /> : t('settings.themeImport.partialError')}
        </p>
      )}
      <DialogFooter>
        <Button disabled={isBusy || selected.length === 0} onClick={() => void add()}>
          {isBusy && <Spinner />}
          {t(isBusy ? 'settings.themeImport.busy' : isSingle ? 'settings.themeImport.importOne' : 'settings.themeImport.importSelected')}
        </Button>
      </DialogFooter>
    </>
  )
}
