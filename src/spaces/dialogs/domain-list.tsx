/*
 * Shows domains as chips and takes new ones through a text field. The parent owns the text and
 * hears each change through onType, while the last refused remainder is kept here for the error
 * line. Enter and the button both pass the text to readDomains: valid domains go to onAdd, and the
 * rest goes back into the field and into the error.
 */
import { useState } from 'react'
import { allowlistDomain } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'

type DomainListProps = {
  domains: readonly string[]
  /** Those of them that can't be taken away here. */
  fixed?: readonly string[]
  addLabel: string
  isDisabled?: boolean
  onAdd(domains: string[]): void
  onRemove?(domain: string): void
  /** What stands in the field. */
  text: string
  onType(text: string): void
}

/** The domains in a text, and what is none. */
export function readDomains(text: string): { domains: string[]; rest: string } {
  // Lowering the case first means capitals never decide whether a piece passes. A comma or space
  // at either end leaves an empty piece, which the filter drops: " A.com,, b.org " becomes "a.com"
  // and "b.org". Duplicates stay in.
  const pieces = text
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
  const isDomain = (piece: string) => allowlistDomain.safeParse(piece).success
  return { domains: pieces.filter(isDomain), rest: pieces.filter((piece) => !isDomain(piece)).join(' ') }
}

/** The domains that a space may reach, and a field for more. */
export function DomainList({ domains, fixed = [], addLabel, isDisabled = false, onAdd, onRemove, text, onType }: DomainListProps) {
  const { t } = useI18n()
  const [refused, setRefused] = useState('')
  const add = () => {
    const { domains: added, rest } = readDomains(text)
    if (added.length > 0) onAdd(added)
    // The field keeps just the refused pieces, joined by spaces, so that they can be corrected. An
    // empty rest clears both the field and the error.
    onType(rest)
    setRefused(rest)
  }
  return (
    <div className="flex flex-col gap-2">
      {domains.length > 0 && (
        <ul className="flex flex-wrap gap-1.5">
          {domains.map((domain) => (
            <li key={domain} className="flex items-center gap-1 rounded-md border px-1.5 py-0.5 font-mono text-meta break-all">
              <bdi>{domain}</bdi>
              {onRemove && !fixed.includes(domain) && (
                <button
                  type="button"
                  aria-label={t('spaces.create.network.removeDomain', { domain })}
                  className="mv-touch-target text-muted-foreground hover:text-foreground"
                  onClick={() => onRemove(domain)}
                >
                  <Icon name="close" className="size-3" />
                </button>
              )}
            </li>
          ))}
        </ul>
      )}
      <div className="flex gap-2">
        <Input
          className="min-w-0 grow font-mono"
          aria-label={t('spaces.access.domains')}
          placeholder={t('spaces.create.network.placeholder')}
          autoCapitalize="none"
          spellCheck={false}
          disabled={isDisabled}
          value={text}
          onChange={(event) => {
            onType(event.target.value)
            // The error quotes the earlier text, so it goes as soon as that text changes.
            setRefused('')
          }}
          onKeyDown={(event) => {
            // Enter may also confirm a word in an input method; adding then would take
            // half-composed text.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
            // Without this, Enter would also submit a form around the field.
            event.preventDefault()
            add()
          }}
        />
        <Button type="button" variant="outline" disabled={isDisabled || text.trim() === ''} onClick={add}>
          {addLabel}
        </Button>
      </div>
      {refused && (
        <p role="alert" className="text-meta text-error">
          {t('spaces.create.network.domainInvalid', { text: refused })}
        </p>
      )}
    </div>
  )
}
