import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { draftPresetKey } from '../../shell/draft-presets'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../../ui/command'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../../ui/dialog'
import { IconButton } from '../../ui/icon-button'
import type { PinnableStarter } from './starter-items'
import { ensureStarterCatalogues } from './use-draft-starters'

const sections = [
  ['built-in', 'chat.draftStarters.section.builtIn'],
  ['command', 'chat.draftStarters.section.commands'],
  ['skill', 'chat.draftStarters.section.skills'],
] as const

export function AddDraftStarterButton({ pinnable, onAdd }: { pinnable: PinnableStarter[]; onAdd(starter: PinnableStarter): void }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const open = () => {
    ensureStarterCatalogues()
    setOpen(true)
  }
  const pick = (starter: PinnableStarter) => {
    onAdd(starter)
    setOpen(false)
  }
  const search = t('chat.draftStarters.searchPlaceholder')
  return (
    <>
      <IconButton icon="add" label={t('chat.draftStarters.add')} className="rounded-lg pointer-coarse:size-9" onClick={open} />
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent className="max-w-md">
          <DialogHeader>
            <DialogTitle>{t('chat.draftStarters.add')}</DialogTitle>
          </DialogHeader>
          <Command label={search} className="border">
            <CommandInput placeholder={search} />
            <CommandList className="h-64">
              <CommandEmpty>{t('chat.draftStarters.empty')}</CommandEmpty>
              {sections.map(([section, heading]) => {
                const starters = pinnable.filter((starter) => starter.section === section)
                return starters.length > 0 && (
                  <CommandGroup key={section} heading={t(heading)}>
                    {starters.map((starter) => (
                      <CommandItem
                        key={draftPresetKey(starter.ref)}
                        value={`${section} ${starter.label} ${starter.ref.name}`}
                        onSelect={() => pick(starter)}
                      >
                        <bdi className="truncate">{starter.label}</bdi>
                      </CommandItem>
                    ))}
                  </CommandGroup>
                )
              })}
            </CommandList>
          </Command>
        </DialogContent>
      </Dialog>
    </>
  )
}
