/*
 * Shows a searchable dialog of gitmojis and hands the chosen one's code to the host. The typed
 * query narrows the list here, so `Command` is told not to filter and draws just what
 * `fuzzyFilter` returns. `open` is fixed, so the dialog stays up until the host stops drawing it
 * in answer to `onClose`.
 */
import { gitmojis } from 'gitmojis'
import { useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { fuzzyFilter } from '../../ui/fuzzy'
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'

/** `onPick` is given the code, which every host turns into the picture. */
export function GitmojiPicker({ onPick, onClose }: { onPick: (code: string) => void; onClose: () => void }) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  // The emoji itself is searched too, so a pasted picture finds its entry as a typed word does.
  // The list is constant, which leaves the query as the one dependency.
  const found = useMemo(() => fuzzyFilter(gitmojis, query, ({ code, description, emoji }) => [code, description, emoji]), [query])
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="gap-3">
        <DialogTitle>{t('gitView.gitmoji.title')}</DialogTitle>
        <Command shouldFilter={false}>
          <CommandInput value={query} onValueChange={setQuery} placeholder={t('gitView.gitmoji.searchPlaceholder')} />
          <CommandList label={t('gitView.gitmoji.title')} className="h-105">
            <CommandEmpty>{t('gitView.gitmoji.empty')}</CommandEmpty>
            {found.map(({ emoji, code, description }) => (
              <CommandItem
                key={code}
                value={code}
                onSelect={() => {
                  onPick(code)
                  // Picking an item does not pass through `onOpenChange`, so the closing has to be
                  // asked for here.
                  onClose()
                }}
              >
                <span aria-hidden="true" className="w-7 text-center text-title">
                  {emoji}
                </span>
                <span className="font-mono text-meta text-muted-foreground">{code}</span>
                <bdi className="truncate">{description}</bdi>
              </CommandItem>
            ))}
          </CommandList>
        </Command>
      </DialogContent>
    </Dialog>
  )
}
