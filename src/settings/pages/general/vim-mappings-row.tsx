/*
 * Edits the Vim mappings of the file editor as plain text and names the lines that can't be read.
 * The text lives in the shared setting, and the invalid lines are worked out from it on every
 * render, so the two can't drift apart.
 */
import { useId } from 'react'
import { parseVimMappings } from '../../../files/editor/vim/vim-mappings'
import { formatList } from '../../../i18n/format-list'
import { useI18n } from '../../../i18n/i18n-provider'
import { Textarea } from '../../../ui/textarea'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { useSetting } from '../../../kit/preferences/setting-values'

export function VimMappingsRow() {
  const { t } = useI18n()
  const id = useId()
  // The setting may be undefined, and the empty default keeps the textarea controlled and the
  // parser supplied with a string. Each keystroke is passed on, even while a line is still
  // invalid.
  const [text = '', change] = useSetting('fileEditorVimMappings')
  const { invalidLines } = parseVimMappings(text)
  const field = (
    <div className="flex flex-col gap-1.5">
      <Textarea
        dir="ltr"
        rows={4}
        aria-labelledby={`${id}label`}
        aria-describedby={`${id}lines`}
        hasError={invalidLines.length > 0}
        className="font-mono text-code"
        placeholder="inoremap jk <Esc>"
        value={text}
        onChange={(event) => change(event.currentTarget.value)}
      />
      <p id={`${id}lines`} role="status" className="text-meta text-error empty:hidden">
        {invalidLines.length > 0 &&
          t('settings.morvalen.visual.field.fileEditorVimMappingsInvalid', { lines: formatList(invalidLines.map(String)) })}
      </p>
    </div>
  )
  return (
    <SettingsCardRow
      label={t('settings.morvalen.visual.field.fileEditorVimMappings')}
      description={t('settings.morvalen.visual.field.fileEditorVimMappingsInfo')}
      labelId={`${id}label`}
      settingsItem="appearance.file-editor-vim-mappings"
      footer={field}
    />
  )
}
