/*
 * Edits the extra headers of a custom provider as rows of a name and a value. The rows are not
 * held here: they come in as props, and each edit writes a whole new list to the draft through
 * changeDraftForm, which replaces the old one. The list is kept from running empty by putting a
 * blank row in place of the last one removed.
 */
import { useState } from 'react'
import type { HeaderErrors } from '../../../../config/models/custom/check-form'
import { changeDraftForm } from '../../../../config/models/custom/draft-store'
import { blankHeaderRow, type CustomHeaderRow } from '../../../../config/models/custom/provider-form'
import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { IconButton } from '../../../../ui/icon-button'
import { Icon } from '../../../../ui/icons/icon'
import { Input } from '../../../../ui/input'
import { SecretField } from '../../../../kit/settings/secret-field'

/**
 * The two lists run in parallel: errors[2] speaks of headers[2]. A missing entry means that row
 * has no error to show.
 */
type CustomHeadersProps = { headers: readonly CustomHeaderRow[]; errors: readonly HeaderErrors[] }

export function CustomHeaders({ headers, errors }: CustomHeadersProps) {
  const { t } = useI18n()
  // The row added last by the button, so that its name field takes the focus when it mounts. Rows
  // that were there from the start do not take it.
  const [addedRow, setAddedRow] = useState<string | null>(null)
  const add = () => {
    const blank = blankHeaderRow()
    // The row id comes with the blank row, so it is known before the draft has changed.
    setAddedRow(blank.row)
    changeDraftForm({ headers: [...headers, blank] })
  }
  // Finds the row by its id and not by its position or name, as two rows may both have an empty
  // name. The other rows pass through as the same objects.
  const change = (row: string, fields: Partial<CustomHeaderRow>) => {
    changeDraftForm({ headers: headers.map((header) => (header.row === row ? { ...header, ...fields } : header)) })
  }
  const keyLabel = t('settings.providers.page.custom.headers.key')
  const valueLabel = t('settings.providers.page.custom.headers.value')
  return (
    <div role="group" aria-label={t('settings.providers.page.custom.headers')} className="flex flex-col gap-2 px-3.5 py-2.5">
      <div className="flex flex-col gap-0.5">
        <span className="text-ui font-medium">{t('settings.providers.page.custom.headers')}</span>
        <span className="text-meta text-muted-foreground">{t('settings.providers.page.custom.headersHint')}</span>
      </div>
      {headers.map(({ row, key, value }, index) => {
        // One message for each row, that of the name first. Both fields are still marked invalid
        // on their own account, so with two errors both are marked while the name's text shows.
        const error = errors[index]?.key ?? errors[index]?.value
        return (
          <div key={row} className="flex flex-col gap-1">
            <span className="flex items-center gap-2">
              <Input
                autoFocus={row === addedRow}
                dir="ltr"
                aria-label={keyLabel}
                placeholder={keyLabel}
                aria-invalid={errors[index]?.key !== undefined}
                value={key}
                className="flex-1 not-placeholder-shown:font-mono"
                onChange={(event) => change(row, { key: event.target.value })}
              />
              {/* Many a header is a key by another name. */}
              <SecretField
                aria-label={valueLabel}
                placeholder={valueLabel}
                aria-invalid={errors[index]?.value !== undefined}
                value={value}
                className="flex-1"
                onChange={(event) => change(row, { value: event.target.value })}
              />
              <IconButton
                icon="close"
                label={t('settings.providers.page.custom.headers.remove')}
                onClick={() =>
                  changeDraftForm({ headers: headers.length > 1 ? headers.filter((header) => header.row !== row) : [blankHeaderRow()] })
                }
              />
            </span>
            {error && (
              <p role="alert" className="text-meta text-error">
                {t(error)}
              </p>
            )}
          </div>
        )
      })}
      <Button variant="ghost" size="sm" className="self-start" onClick={add}>
        <Icon name="add" />
        {t('settings.providers.page.custom.headers.add')}
      </Button>
    </div>
  )
}
