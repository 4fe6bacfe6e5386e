import { useState } from 'react'
import type { KeyValueEntry } from '../../../config/catalogues/mcp-servers'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { Input } from '../../../ui/input'
import { toast } from '../../../ui/toast'
import { SecretField } from '../../../kit/settings/secret-field'
import { mergeEntries, readEnvLines } from './env-lines'

type KeyValueListEditorProps = {
  value: readonly KeyValueEntry[]
  onChange: (entries: KeyValueEntry[]) => void
  keyPlaceholder: string
  /** For environment variables, which many people have in a file. */
  canPasteEnv?: boolean
  /** The values lie where everybody who works on the project gets them. */
  isShared?: boolean
}

/** Names with values, most of which are secrets. */
export function KeyValueListEditor({ value, onChange, keyPlaceholder, canPasteEnv = false, isShared = false }: KeyValueListEditorProps) {
  const { t } = useI18n()
  const [revealed, setRevealed] = useState<number | null>(null)
  const change = (index: number, patch: Partial<KeyValueEntry>) =>
    onChange(value.map((entry, place) => (place === index ? { ...entry, ...patch } : entry)))
  const paste = async () => {
    const text = await navigator.clipboard?.readText().catch(() => null)
    if (typeof text !== 'string') return toast.error(t('settings.mcp.page.entries.clipboardFailed'))
    const added = readEnvLines(text)
    if (added.length === 0) toast.error(t('settings.mcp.page.entries.noPairs'))
    else
      onChange(
        mergeEntries(
          value.filter(({ key }) => key),
          added,
        ),
      )
  }
  return (
    <div className="flex flex-col gap-2 p-3.5">
      {value.map((entry, index) => {
        const isRevealed = revealed === index
        return (
          // oxlint-disable-next-line react/no-array-index-key -- names are typed here, and may be empty or the same for a moment
          <div key={index} className="flex flex-wrap items-start gap-x-2 gap-y-1">
            <Input
              dir="ltr"
              autoFocus={entry.key === '' && entry.value === '' && index === value.length - 1}
              aria-label={t('settings.mcp.page.entries.name')}
              placeholder={keyPlaceholder}
              value={entry.key}
              className="flex-[1_1_10rem] font-mono text-code"
              onChange={(event) => change(index, { key: event.target.value })}
            />
            <span className="flex flex-[2_1_14rem] items-start gap-1">
              <SecretField
                isRevealed={isRevealed}
                aria-label={t('settings.mcp.page.entries.value', { name: entry.key || String(index + 1) })}
                placeholder={t('settings.mcp.page.entries.valuePlaceholder')}
                value={entry.value}
                onChange={(event) => change(index, { value: event.target.value })}
              />
              <IconButton
                icon={isRevealed ? 'eye-off' : 'eye'}
                label={t(isRevealed ? 'settings.mcp.page.entries.hide' : 'settings.mcp.page.entries.show')}
                className="size-8 pointer-coarse:size-touch"
                onClick={() => setRevealed(isRevealed ? null : index)}
              />
              <IconButton
                icon="close"
                label={t('settings.mcp.page.entries.remove', { name: entry.key || String(index + 1) })}
                className="size-8 pointer-coarse:size-touch"
                onClick={() => {
                  setRevealed(null)
                  onChange(value.filter((_entry, place) => place !== index))
                }}
              />
            </span>
          </div>
        )
      })}
      <div className="flex flex-wrap items-center gap-2">
        <Button variant="outline" size="sm" onClick={() => onChange([...value, { key: '', value: '' }])}>
          <Icon name="add" />
          {t('settings.mcp.page.entries.add')}
        </Button>
        {canPasteEnv && (
          <Button variant="ghost" size="sm" title={t('settings.mcp.page.entries.pasteTitle')} onClick={() => void paste()}>
            <Icon name="clipboard" />
            {t('settings.mcp.page.entries.paste')}
          </Button>
        )}
        {value.some((entry) => entry.value !== '') && (
          <span className={`ms-auto text-meta ${isShared ? 'text-warning' : 'text-muted-foreground'}`}>
            {t(isShared ? 'settings.mcp.page.entries.shared' : 'settings.mcp.page.entries.plainText')}
          </span>
        )}
      </div>
    </div>
  )
}
