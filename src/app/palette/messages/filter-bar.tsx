/*
 * Draws the controls above a message search: a button that leads back, and groups of chips that
 * narrow down which messages count. Nothing is kept here. The chosen scope and author come in as
 * props, and a press only reports the wanted value through a callback, so a chip looks pressed
 * once the owner has passed the new value down again.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { keepFocus } from '../../../ui/keep-focus'

export type Scope = 'all' | 'project'
export type Author = 'any' | 'user' | 'assistant' | 'reasoning'

type FilterBarProps = {
  scope: Scope
  onScopeChange: (scope: Scope) => void
  /**
   * Without a project there is nothing to narrow the search to, so the scope chips are left out
   * and only the author chips remain.
   */
  hasProject: boolean
  author: Author
  onAuthorChange: (author: Author) => void
  hasReasoning: boolean
  onBack: () => void
}

/** Which messages are searched. */
export function FilterBar({ scope, onScopeChange, hasProject, author, onAuthorChange, hasReasoning, onBack }: FilterBarProps) {
  const { t } = useI18n()
  return (
    <div
      className="flex flex-wrap items-center gap-x-3 gap-y-1 border-b border-border px-2 py-1.5"
      // Whoever clicks here types on.
      onMouseDown={keepFocus}
    >
      <Button variant="ghost" size="xs" onClick={onBack}>
        <Icon name="arrow-left" />
        {t('commandPalette.messages.back')}
      </Button>
      {hasProject && (
        <Chips
          label={t('commandPalette.messages.filter.scopeLabel')}
          value={scope}
          onChange={onScopeChange}
          options={[
            { value: 'all', label: t('commandPalette.messages.filter.allProjects') },
            { value: 'project', label: t('commandPalette.messages.filter.thisProject') },
          ]}
        />
      )}
      <Chips
        label={t('commandPalette.messages.filter.authorLabel')}
        value={author}
        onChange={onAuthorChange}
        options={[
          { value: 'any', label: t('commandPalette.messages.filter.anyone') },
          { value: 'user', label: t('commandPalette.messages.filter.you') },
          { value: 'assistant', label: t('commandPalette.messages.filter.agent') },
          ...(hasReasoning ? [{ value: 'reasoning' as const, label: t('commandPalette.messages.filter.reasoning') }] : []),
        ]}
      />
    </div>
  )
}

type ChipsProps<Value extends string> = {
  label: string
  value: Value
  options: readonly { value: Value; label: string }[]
  onChange: (value: Value) => void
}

/**
 * `Value` ties the options to the callback: chips made of scopes can't be handed a callback that
 * takes authors. The values serve as React keys and so must differ within a group. Pressing the
 * chosen chip doesn't clear it; `onChange` gets the same value again.
 */
function Chips<Value extends string>({ label, value, options, onChange }: ChipsProps<Value>) {
  return (
    <div role="group" aria-label={label} className="flex gap-1">
      {options.map(({ value: own, label: name }) => (
        <Button key={own} variant="chip" size="xs" aria-pressed={own === value} onClick={() => onChange(own)}>
          {name}
        </Button>
      ))}
    </div>
  )
}
