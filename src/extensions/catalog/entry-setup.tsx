/*
 * Shows the form that asks for what a missing server needs, and on submit hands the missing parts
 * to installCatalogParts. What is typed goes through changeAnswers into the catalog store under
 * the entry's id and is read back from there, so the component keeps no copy of its own.
 * installCatalogParts takes the answers from the same store, which is why submit does not pass
 * them along. The store's installingId ties the form to a running install: it makes the fields
 * read-only for this entry and disables the button whichever entry is being set up.
 */
import { useId } from 'react'
import { formatList } from '../../i18n/format-list'
import { joinSentences } from '../../i18n/join-sentences'
import { useI18n } from '../../i18n/i18n-provider'
import { SecretField } from '../../kit/settings/secret-field'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { Input } from '../../ui/input'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import type { CatalogEntry } from './catalog-entry'
import { catalogInputsComplete, noAnswers } from './catalog-servers'
import { changeAnswers, useCatalogStore } from './catalog-store'
import { describeComponent } from './component-row'
import type { CatalogPart } from './entry-state'
import { installCatalogParts } from './install-entry'

type EntrySetupProps = {
  entry: CatalogEntry
  /** What is not there yet. */
  missing: readonly CatalogPart[]
  directory: string | null
}

/** What has to be known first, and the button that sets everything up. */
export function EntrySetup({ entry, missing, directory }: EntrySetupProps) {
  const { t } = useI18n()
  // Prefixes the ids of the fields, so that each label finds its own input even if input ids
  // repeat elsewhere on the page.
  const fieldId = useId()
  const { id } = entry
  // Only a server that is still missing counts. If the server is there and just a skill is
  // missing, this is undefined, and neither the inputs nor the token field are shown.
  const server = missing.map(({ component }) => component).find((component) => component.kind === 'mcp')
  const token = server?.token
  const inputs = server ? (entry.inputs ?? []) : []
  const answers = useCatalogStore((state) => state.answers[id]) ?? noAnswers
  // Holds one id for the whole catalog: an install of another entry disables the button here, but
  // shows no spinner and leaves the fields editable.
  const installingId = useCatalogStore((state) => state.installingId)
  const isInstalling = installingId === id
  const tokenPage = token?.page
  // Without a missing server there is nothing to fill in, so the form can be sent at once.
  const isReady = !server || catalogInputsComplete(entry, answers)
  return (
    <form
      noValidate
      className="flex flex-col gap-4 rounded-lg border bg-elevated p-3.5"
      onSubmit={(event) => {
        event.preventDefault()
        // The promise can be dropped, since installCatalogParts reports failed steps in a toast
        // itself.
        if (isReady) void installCatalogParts(entry, missing, directory)
      }}
    >
      {inputs.map((input) => (
        <div key={input.id} className="flex flex-col gap-1.5">
          <label htmlFor={fieldId + input.id} className="font-medium">
            {t(input.labelKey)}
          </label>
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
          <label htmlFor={`${fieldId}token`} className="font-medium">
            {t('integrationsCatalog.token.label')}
          </label>
          <SecretField
            id={`${fieldId}token`}
            readOnly={isInstalling}
            value={answers.token}
            onChange={(event) => changeAnswers(id, { token: event.target.value })}
          />
          <p className="text-meta text-muted-foreground">
            {joinSentences([token.isOptional && t('integrationsCatalog.token.optional'), t('settings.mcp.page.entries.plainText')])}{' '}
            {tokenPage && (
              <LinkButton onClick={() => void openExternalLink(tokenPage)}>{t('integrationsCatalog.token.getToken')}</LinkButton>
            )}
          </p>
        </div>
      )}
      <div className="flex flex-wrap items-center justify-end gap-x-6 gap-y-3">
        <p className="min-w-0 flex-[1_1_14rem] text-meta text-muted-foreground">
          {server
            ? t(`integrationsCatalog.note.${server.type}`)
            : formatList(missing.map(({ component }) => describeComponent(entry, component).name))}
        </p>
        <Button type="submit" disabled={installingId !== null || !isReady}>
          {isInstalling && <Spinner className="size-3.5" />}
          {t(isInstalling ? 'integrationsCatalog.action.installing' : 'integrationsCatalog.action.install')}
        </Button>
      </div>
    </form>
  )
}
