/*
 * Leads through the import in steps: find a theme, load its package if it came from the search,
 * then choose. A pasted, dropped or typed theme skips the package and goes straight to choosing.
 * The dialog holds the step, while useThemeFile holds the text and its error and reports each
 * result, which moves the step. Leaving the package step aborts its request.
 */
import { useEffect, useEffectEvent, useState, type ClipboardEvent } from 'react'
import { type ThemeExtension, themeSizeLimit } from '../../../../contract/themes'
import { useI18n } from '../../../../i18n/i18n-provider'
import { readCandidate, requestThemeCatalogPackage, type ThemeCandidate } from '../../../../theme/editor-themes/theme-candidates'
import { ThemeImportError } from '../../../../theme/theme-import-error'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../../../ui/dialogs/dialog'
import { FailureLine } from '../../../../ui/load-failure'
import { Spinner } from '../../../../ui/spinner'
import { ChooseStep } from './choose-step'
import { StepHeader } from './step-header'
import { ThemeFileField, useFileDrop } from './theme-file-field'
import { ThemeSearch } from './theme-search'

type Step =
  | { kind: 'find' }
  | { kind: 'package'; extension: ThemeExtension }
  | { kind: 'choose'; title?: string; candidates: readonly ThemeCandidate[] }

type ThemeImportDialogProps = { open: boolean; onClose: () => void }

/** From a name or a file to a theme that the user has seen before it is kept. */
export function ThemeImportDialog({ open, onClose }: ThemeImportDialogProps) {
  const { t } = useI18n()
  const [step, setStep] = useState<Step>({ kind: 'find' })
  // Kept here and not in the search, which is unmounted in the other steps, so the words are still
  // there after going back.
  const [query, setQuery] = useState('')
  const goBack = () => setStep({ kind: 'find' })
  // A failed reading leads back to the find step from wherever the file was dropped, because that
  // is where the error is shown.
  const { text, error, readText, readFile } = useThemeFile((candidate) => {
    setStep(candidate ? { kind: 'choose', candidates: [candidate] } : { kind: 'find' })
  })
  const { isOver, handlers } = useFileDrop((file) => void readFile(file))

  /** A theme's text can be pasted wherever the caret is. */
  function takePaste(event: ClipboardEvent): void {
    const [file] = event.clipboardData.files
    const pasted = event.clipboardData.getData('text')
    // A text area handles its own paste. Elsewhere a file is taken, or text that starts with a
    // brace or a slash after any blanks, as a JSON object or a comment does. Pasting a plain name
    // such as "dark blue" into the search therefore works as usual.
    if (event.target instanceof HTMLTextAreaElement || !(file || /^\s*[{/]/.test(pasted))) return
    event.preventDefault()
    if (file) void readFile(file)
    else readText(pasted)
  }

  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent
        className="max-w-2xl data-dropping:ring-2 data-dropping:ring-primary"
        data-dropping={isOver || undefined}
        onPaste={takePaste}
        {...handlers}
      >
        <DialogHeader>
          <DialogTitle>{t('settings.themeImport.catalogTitle')}</DialogTitle>
          <DialogDescription>{t('settings.themeImport.catalogHint')}</DialogDescription>
        </DialogHeader>
        {step.kind === 'find' && (
          <>
            <ThemeSearch query={query} onQueryChange={setQuery} onOpen={(extension) => setStep({ kind: 'package', extension })} />
            <ThemeFileField text={text} error={error} onTextChange={readText} onFile={(file) => void readFile(file)} />
          </>
        )}
        {step.kind === 'package' && (
          <PackageStep
            extension={step.extension}
            onBack={goBack}
            onLoad={(candidates) => setStep({ kind: 'choose', title: step.extension.label, candidates })}
          />
        )}
        {step.kind === 'choose' && <ChooseStep {...step} onBack={goBack} onClose={onClose} />}
      </DialogContent>
    </Dialog>
  )
}

/** Answers null for a file that is no theme; then `error` says why. */
function useThemeFile(onRead: (candidate: ThemeCandidate | null) => void) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const [error, setError] = useState<ThemeImportError | null>(null)

  function fail(failure: unknown): void {
    setError(failure instanceof ThemeImportError ? failure : new ThemeImportError('invalid'))
    onRead(null)
  }

  function read(content: string, fileName: string): void {
    setText(content)
    setError(null)
    // Emptied text is no error and no theme, so the old error goes and the step stays as it is.
    if (content.trim() === '') return
    try {
      onRead(readCandidate(content, fileName))
    } catch (failure) {
      fail(failure)
    }
  }

  async function readFile(file: File): Promise<void> {
    // Checked before the content is loaded into memory. The text in the field stays as it was.
    if (file.size > themeSizeLimit) return fail(new ThemeImportError('size'))
    try {
      read(await file.text(), file.name)
    } catch (failure) {
      // Reached when the file itself can't be read, as read handles its own failures; fail then
      // reports it as 'invalid'.
      fail(failure)
    }
  }

  return { text, error, readText: (content: string) => read(content, t('settings.themeImport.pasted')), readFile }
}

type PackageStepProps = { extension: ThemeExtension; onBack: () => void; onLoad: (candidates: ThemeCandidate[]) => void }

/** Fetches the themes of an extension. Going back gives that up. */
function PackageStep({ extension, onBack, onLoad }: PackageStepProps) {
  const { t } = useI18n()
  const [attempt, setAttempt] = useState(1)
  // Equal to attempt just when the current request has failed. After the first failure both are 1;
  // trying again makes attempt 2, which brings back the spinner and runs the effect anew.
  const [failedAttempt, setFailedAttempt] = useState(0)
  // onLoad is a new function on each render of the dialog. As an effect event it can stay out of
  // the dependencies, where it would restart the request each time.
  const tell = useEffectEvent(onLoad)
  useEffect(() => {
    const stopped = new AbortController()
    const { signal } = stopped
    // An answer that comes after the abort is dropped, whether themes or a failure, so it can't
    // move a dialog that has gone elsewhere.
    requestThemeCatalogPackage(extension, signal).then(
      (candidates) => signal.aborted || tell(candidates),
      () => signal.aborted || setFailedAttempt(attempt),
    )
    return () => stopped.abort()
  }, [extension, attempt])
  return (
    <>
      <StepHeader title={extension.label} onBack={onBack} />
      {failedAttempt === attempt ? (
        <FailureLine onTryAgain={() => setAttempt(attempt + 1)}>{t('settings.themeImport.packageError')}</FailureLine>
      ) : (
        <p role="status" className="flex items-center gap-2 text-muted-foreground">
          <Spinner />
          {t('common.loading')}
        </p>
      )}
    </>
  )
}
