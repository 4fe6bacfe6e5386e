import { type ReactNode, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { explainFailure } from '../../sessions/describe-failure'
import { fuzzyFilter } from '../../ui/fuzzy'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'
import { PopoverOrSheet } from '../../ui/popups/popover-or-sheet'
import { Spinner } from '../../ui/spinner'

export type Choice = { id: string; text: string; content: ReactNode }

type ChoicePickerProps = {
  label: string
  searchLabel: string
  emptyText: string
  /** What is set now. */
  selected: readonly Choice[]
  /** With words only those that fit: a list of all may end before them. */
  load(query?: string): Promise<readonly Choice[]>
  /** Only what was ticked and unticked: the list at the host may have changed since. */
  onCommit(change: { add: string[]; remove: string[] }): void
  isBusy: boolean
}

/** Hosts hand out no longer ones. Whoever can't be chosen is left out, such as the author. */
const longestList = 1_000 - 1
/** In milliseconds: typing asks no host for every letter. */
const typingPause = 250

type Loaded = { choices: readonly Choice[] } | { failure: string } | null

/** A pencil that opens a list of ticks. They take effect when it closes. */
export function ChoicePicker({ label, searchLabel, emptyText, selected, load, onCommit, isBusy }: ChoicePickerProps) {
  const { t } = useI18n()
  const { isMobile } = useDeviceInfo()
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  const typing = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [loaded, setLoaded] = useState<Loaded>(null)
  /** Ticked now, and when it opened. */
  const [ticked, setTicked] = useState<{ now: readonly string[]; first: readonly string[] }>({ now: [], first: [] })

  const open = (next: boolean) => {
    if (next === isOpen) return
    setOpen(next)
    if (!next) {
      const { now, first } = ticked
      const change = { add: now.filter((id) => !first.includes(id)), remove: first.filter((id) => !now.includes(id)) }
      if (change.add.length + change.remove.length > 0) onCommit(change)
      return
    }
    const ids = selected.map(({ id }) => id)
    setTicked({ now: ids, first: ids })
    setQuery('')
    setLoaded(null)
    load().then(
      (choices) => setLoaded({ choices }),
      (error: unknown) => setLoaded({ failure: explainFailure(error) }),
    )
  }

  const offered = loaded && 'choices' in loaded ? loaded.choices : []
  const search = async (words: string) => {
    const found = await load(words).catch(() => [])
    setLoaded((held) => {
      if (!held || !('choices' in held)) return held
      return { choices: [...held.choices, ...found.filter(({ id }) => !held.choices.some((choice) => choice.id === id))] }
    })
  }
  const type = (text: string) => {
    setQuery(text)
    clearTimeout(typing.current)
    if (text.trim() && offered.length >= longestList) typing.current = setTimeout(() => void search(text.trim()), typingPause)
  }
  // What the host offers no more can still be taken off.
  const all = loaded ? [...selected.filter(({ id }) => !offered.some((choice) => choice.id === id)), ...offered] : []
  const toggle = (id: string) =>
    setTicked(({ now, first }) => ({ first, now: now.includes(id) ? now.filter((other) => other !== id) : [...now, id] }))
  const list = (
    <Command
      // A sheet takes a press with the mouse for the start of a swipe, and the item would never hear of the click.
      data-base-ui-swipe-ignore
      shouldFilter={false}
      label={label}
      className={
        isMobile ? 'h-auto max-h-[60dvh] bg-transparent' : 'max-h-[min(24rem,var(--available-height))] rounded-none bg-transparent'
      }
    >
      <CommandInput value={query} onValueChange={type} placeholder={searchLabel} autoFocus={!isMobile} />
      <CommandList label={label}>
        {!loaded && (
          <div className="flex justify-center p-4">
            <Spinner />
          </div>
        )}
        {loaded && 'failure' in loaded && (
          <p role="alert" className="p-3 text-error">
            {t('sourceBoard.choices.loadFailed')} {loaded.failure}
          </p>
        )}
        {loaded && 'choices' in loaded && <CommandEmpty>{emptyText}</CommandEmpty>}
        <CommandGroup>
          {fuzzyFilter(all, query, ({ text }) => [text]).map(({ id, content }) => (
            <CommandItem key={id} value={id} aria-checked={ticked.now.includes(id)} onSelect={() => toggle(id)}>
              <span className="flex min-w-0 flex-1">{content}</span>
              {ticked.now.includes(id) && <Icon name="check" className="shrink-0" />}
            </CommandItem>
          ))}
        </CommandGroup>
      </CommandList>
    </Command>
  )
  const trigger = (
    <IconButton
      icon={isBusy ? 'loader-4' : 'pencil'}
      label={label}
      disabled={isBusy}
      className="size-6 pointer-coarse:size-touch"
      iconClassName={isBusy ? 'size-3.5 animate-spin' : 'size-3.5'}
    />
  )
  return (
    <PopoverOrSheet trigger={trigger} open={isOpen} onOpenChange={open} title={label} className="w-72">
      {list}
    </PopoverOrSheet>
  )
}
