/*
 * Takes in a theme as text or as a file, by pasting, choosing or dropping, and passes it on unread
 * through callbacks. Text and error belong to the caller, so the field shows whatever the last
 * reading came to. The drop handlers are separate from the field, so that a larger area can carry
 * them.
 */
import { useId, useRef, useState, type ChangeEvent } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import type { ThemeImportError } from '../../../../theme/theme-import-error'
import { Button } from '../../../../ui/button'
import { Icon } from '../../../../ui/icons/icon'
import { Textarea } from '../../../../ui/textarea'

type ThemeFileFieldProps = {
  text: string
  error: ThemeImportError | null
  onTextChange: (text: string) => void
  onFile: (file: File) => void
}

/** For a theme whose file the user has. What is wrong in it shows as long as it is wrong. */
export function ThemeFileField({ text, error, onTextChange, onFile }: ThemeFileFieldProps) {
  const { t } = useI18n()
  const inputRef = useRef<HTMLInputElement>(null)
  const errorId = useId()
  const takeFile = (event: ChangeEvent<HTMLInputElement>) => {
    // Has to be read before the value is cleared, since clearing empties the list of files.
    const file = event.target.files?.[0]
    // Else the browser would not tell of the same file a second time.
    event.target.value = ''
    if (file) onFile(file)
  }
  return (
    <div className="flex flex-col gap-2">
      <Textarea
        aria-label={t('settings.themeImport.paste')}
        aria-describedby={error ? errorId : undefined}
        placeholder={t('settings.themeImport.pasteHint')}
        hasError={error !== null}
        className="min-h-16 font-mono text-code"
        value={text}
        onChange={(event) => onTextChange(event.target.value)}
      />
      {error && (
        <p id={errorId} role="alert" className="text-error">
          <ThemeErrorText error={error} />
        </p>
      )}
      <input
        ref={inputRef}
        type="file"
        accept=".json,.jsonc"
        hidden
        aria-label={t('settings.themeImport.chooseFile')}
        onChange={takeFile}
      />
      <Button variant="outline" className="self-start pointer-coarse:h-touch" onClick={() => inputRef.current?.click()}>
        <Icon name="file" />
        {t('settings.themeImport.chooseFile')}
      </Button>
    </div>
  )
}

export function ThemeErrorText({ error: { code, problem } }: { error: ThemeImportError }) {
  const { t } = useI18n()
  // The code alone picks the message where no problem is given. Otherwise the kind of problem
  // picks it, and the line and name are filled in, with '…' for a missing name.
  if (!problem) return t(`settings.themeImport.error.${code}`)
  return t(`settings.themeImport.problem.${problem.kind}`, { line: problem.line, name: problem.name ?? '…' })
}

/** Whether something that the browser holds out could be a theme. */
export function useFileDrop(onFile: (file: File) => void) {
  const [isOver, setOver] = useState(false)
  return {
    isOver,
    handlers: {
      onDragOver(event: React.DragEvent) {
        // Dragged text or links are left to the browser. For files, preventDefault is what makes
        // this a place where they can be dropped.
        if (!event.dataTransfer.types.includes('Files')) return
        event.preventDefault()
        setOver(true)
      },
      // Also fires when the pointer moves onto a child element; the next dragover sets the mark
      // again.
      onDragLeave: () => setOver(false),
      onDrop(event: React.DragEvent) {
        setOver(false)
        const file = event.dataTransfer.files[0]
        if (!file) return
        // Without this the browser would open the dropped file itself.
        event.preventDefault()
        onFile(file)
      },
    },
  }
}
