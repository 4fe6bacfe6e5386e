/*
 * Draws a dropdown whose button sums up what is chosen, and the radio groups inside it. The menu
 * takes the summary's words and the groups separately, so the caller has to build both from the
 * same values.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'

/** What a list of issues or requests is narrowed down to, and the groups to choose it from. */
export function FilterMenu({ chosen, children }: { chosen: (string | false)[]; children: ReactNode }) {
  const { t } = useI18n()
  // False stands for a choice not worth naming: ['Open', false] gives "Open", ['Open', 'Mine']
  // gives "Open · Mine".
  const summary = chosen.filter(Boolean).join(' · ')
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" aria-label={t('common.labelled', { label: t('references.picker.filter.label'), value: summary })}>
          <Icon name="filter-3" className="text-muted-foreground" />
          {summary}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">{children}</DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * Choice ties the value, the choices and both callbacks to one set of strings.
 */
type FilterGroupProps<Choice extends string> = {
  label: string
  value: Choice
  choices: readonly Choice[]
  textOf(choice: Choice): string
  onChoose(choice: Choice): void
}

export function FilterGroup<Choice extends string>({ label, value, choices, textOf, onChoose }: FilterGroupProps<Choice>) {
  // Each group brings its own separator, hidden on the first, so groups can simply be stacked. The
  // cast holds because the items' values come from `choices`.
  return (
    <>
      <DropdownMenuSeparator className="first:hidden" />
      <DropdownMenuLabel>{label}</DropdownMenuLabel>
      <DropdownMenuRadioGroup value={value} onValueChange={(next) => onChoose(next as Choice)}>
        {choices.map((each) => (
          <DropdownMenuRadioItem key={each} value={each} closeOnClick>
            {textOf(each)}
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
    </>
  )
}
