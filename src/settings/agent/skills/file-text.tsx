/*
 * Edits the text of one skill file in a controlled textarea: each keystroke goes to `onChange`,
 * and the caller hands the new value back. It answers the focus request that the files card makes
 * under the name `skill-file`.
 */
import { useRef } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useFocusWhenAsked } from '../../../shell/awaited-focus'
import { Textarea } from '../../../ui/textarea'

type FileTextProps = { path: string; value: string; onChange(value: string): void }

export function FileText({ path, value, onChange }: FileTextProps) {
  const { t } = useI18n()
  const textRef = useRef<HTMLTextAreaElement>(null)
  // The name must match the one in the files card, or a newly added file would open without the
  // cursor in it.
  useFocusWhenAsked('skill-file', true, () => textRef.current?.focus())
  return (
    <Textarea
      ref={textRef}
      value={value}
      rows={10}
      outerClassName="rounded-none border-transparent dark:border-transparent"
      className="max-h-[60vh] px-3.5 pt-2.5 font-mono text-code field-sizing-content"
      aria-label={t('settings.skills.page.files.content', { path })}
      onChange={(event) => onChange(event.target.value)}
    />
  )
}
