import { useId } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SecretField } from '../../kit/settings/secret-field'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { Input } from '../../ui/input'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import type { CatalogEntry } from './catalog-entries'
import { catalogInputsComplete, noAnswers } from './catalog-servers'
import { changeAnswers, useCatalogStore } from './catalog-store'
import { installCatalogEntry } from './install-entry'

/** What the server has to know first, and the button that sets it up. */
export function EntrySetup({ entry, directory }: { entry: CatalogEntry; directory: string | null }) {
  const { t } = useI18n()
  const fieldId = useId()
  const { id, inputs = [], server: { type, token } } = entry
  const answers = useCatalogStore((state) => state.answers[id]) ?? noAnswers
  const installingId = useCatalogStore((state) => state.installingId)
  const isInstalling = installingId === id
  const tokenPage = token?.page
  return (
    <form
      noValidate
      className="flex flex-col gap-4 rounded-lg border bg-elevated p-3.5"
      onSubmit={(event) => {
        event.preventDefault()
        if (catalogInputsComplete(entry, answers)) void installCatalogEntry(entry, directory)
      }}
    >
      {inputs.map((input) => (
        <div key={input.id} className="flex flex-col gap-1.5">
          <label htmlFor={fieldId + input.id} className="font-medium">{t(input.labelKey)}</label>
          <Input
            id={fieldId + input.id}
            dir="ltr"
            autoComplete="off"
            autoCapitalize="off"
            spellCheck={false}
            placeholder={input.placeholder}
            readOnly={isInstalling}
            value={answers.inputs[input.id] ?? ''}
            onChange={(event) => changeAnswers(id, { inputs: { ...answers.inputs, [input.id]: event.target.value } })}
          />
        </div>
      ))}
      {token && (
        <div className="flex flex-col gap-1.5">
          <label htmlFor={`${fieldId}token`} className="font-medium">{t('integrationsCatalog.token.label')}</label>
          <SecretField id={`${fieldId}token`} readOnly={isInstalling} value={answers.token} onChange={(event) => changeAnswers(id, { token: event.target.value })} />
          <p className="text-meta text-muted-foreground">
            {token.isOptional && t('integrationsCatalog.token.optional')} {t('settings.mcp.page.entries.plainText')}{' '}
            {tokenPage && <LinkButton onClick={() => void openExternalLink(tokenPage)}>{t('integrationsCatalog.token.getToken')}</LinkButton>}
          </p>
        </div>
      )}
      <div className="flex flex-wrap items-center justify-end gap-x-6 gap-y-3">
        <p className="min-w-0 flex-[1_1_14rem] text-meta text-muted-foreground">{t(`integrationsCatalog.note.${type}`)}</p>
        <Button type="submit" disabled={installingId !== null || !catalogInputsComplete(entry, answers)}>
          {isInstalling && <Spinner className="size-3.5" />}
          {t(isInstalling ? 'integrationsCatalog.action.installing' : 'integrationsCatalog.action.install')}
        </Button>
      </div>
    </form>
  )
}
