/*
 * Lets the user pick where the key of one provider comes from, and type the key or the name of a
 * variable if that source needs it. The choice belongs to the parent: each change is reported as a
 * whole new KeyChoice through onChange, and nothing is stored here. A provider with an address of
 * its own also shows that address with a notice about it.
 */
import type { CustomSpaceProvider } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { Input } from '../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { type KeyChoice, type KeyProvider, listKeySources } from './provider-keys'

type KeyFieldProps = { provider: KeyProvider; choice: KeyChoice; isRequired?: boolean; onChange(choice: KeyChoice): void }

/** Whether a space gets the key of a provider, and where it comes from. */
export function KeyField({ provider, choice, isRequired = false, onChange }: KeyFieldProps) {
  const { t } = useI18n()
  const { custom } = provider
  // A required key leaves out "none". For a blocked custom provider listKeySources gives nothing,
  // so the list is then just "none", or empty if a key is required; the select is disabled in that
  // case.
  const sources = isRequired ? listKeySources(provider) : (['none', ...listKeySources(provider)] as const)
  // Custom providers have their own wording for "none", and "config" names the variable if one is
  // known. The other cases use the general label of the source. The trigger and the items share
  // this, so both read alike.
  const nameOf = (source: KeyChoice['source']) => {
    if (custom && source === 'none') return t('spaces.custom.none')
    return source === 'config' && custom?.variable ? t('spaces.custom.variable', { name: custom.variable }) : t(`spaces.keys.${source}`)
  }
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex items-center gap-3">
        <bdi className="min-w-0 grow truncate">{provider.name}</bdi>
        <Select
          value={choice.source}
          disabled={Boolean(custom?.blocked)}
          onValueChange={(source) => onChange({ source: source as KeyChoice['source'], value: '' })}
        >
          <SelectTrigger aria-label={provider.name} className="max-w-60">
            <SelectValue>{nameOf(choice.source)}</SelectValue>
          </SelectTrigger>
          <SelectContent>
            {sources.map((source) => (
              <SelectItem key={source} value={source}>
                {nameOf(source)}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </div>
      {custom && <CustomAddress provider={custom} />}
      {choice.source === 'env' && (
        <Input
          className="font-mono"
          autoComplete="off"
          autoCapitalize="none"
          spellCheck={false}
          aria-label={t('spaces.keys.variableAria', { provider: provider.name })}
          placeholder={provider.variable}
          value={choice.value}
          onChange={(event) => onChange({ ...choice, value: event.target.value })}
        />
      )}
      {choice.source === 'typed' && (
        <>
          <Input
            type="password"
            autoComplete="off"
            aria-label={t('spaces.keys.typedAria', { provider: provider.name })}
            value={choice.value}
            onChange={(event) => onChange({ ...choice, value: event.target.value })}
          />
          <p className="text-meta text-muted-foreground">{t('spaces.keys.typedInfo')}</p>
        </>
      )}
    </div>
  )
}

/** Whoever answers there gets the key. */
function CustomAddress({ provider: { address, isOfProject, loopback, blocked } }: { provider: CustomSpaceProvider }) {
  // Blocked hides the other two notices, since no key can be given there anyway. Without it, the
  // project and loopback notices can appear together.
  const { t } = useI18n()
  return (
    <div className="flex flex-col text-meta text-muted-foreground">
      <p dir="ltr" className="text-start font-mono wrap-anywhere">
        {address}
      </p>
      {blocked && <p>{t('spaces.custom.unsupported')}</p>}
      {!blocked && isOfProject && <p className="text-warning">{t('spaces.custom.ofProject')}</p>}
      {!blocked && loopback && <p>{t('spaces.custom.loopback')}</p>}
    </div>
  )
}
