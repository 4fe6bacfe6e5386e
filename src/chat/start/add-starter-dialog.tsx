/*
 * Shows a searchable dialog of starters that can be pinned, grouped by where they come from. The
 * commands, the skills and the kind of draft are read from their stores, so the list is rebuilt
 * when one of them changes while the dialog is open. The choice goes to `onPick` alone: closing
 * the dialog afterwards is up to the caller, which owns `open`.
 */
import { useCommandsStore } from '../../config/catalogues/commands-store'
import { useSkillsStore } from '../../config/catalogues/skills-store'
import { useI18n } from '../../i18n/i18n-provider'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { type DraftPresetRef, draftPresetKey } from '../../shell/draft-presets'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { listPinnableStarters, type PinnableStarter } from './starter-items'

/**
 * The first value has to match `section` of a starter, the second is the key of its heading. The
 * order here is the order on screen, and a starter of a section not listed would not be drawn.
 */
const sections = [
  ['built-in', 'chat.draftStarters.section.builtIn'],
  ['command', 'chat.draftStarters.section.commands'],
  ['skill', 'chat.draftStarters.section.skills'],
] as const

type AddStarterDialogProps = {
  open: boolean
  /**
   * The presets already in the row, handed to listPinnableStarters along with the catalogues.
   */
  present: readonly DraftPresetRef[]
  onPick(starter: PinnableStarter): void
  onOpenChange(open: boolean): void
}

export function AddStarterDialog({ open, present, onPick, onOpenChange }: AddStarterDialogProps) {
  const { t } = useI18n()
  const pinnable = listPinnableStarters(
    {
      commands: useCommandsStore((state) => state.commands),
      skills: useSkillsStore((state) => state.skills),
      isChat: useSessionUiStore((state) => state.newSessionDraft.target === 'chat'),
      t,
    },
    present,
  )
  const search = t('chat.draftStarters.searchPlaceholder')
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('chat.draftStarters.add')}</DialogTitle>
        </DialogHeader>
        <Command label={search} className="border">
          <CommandInput placeholder={search} />
          <CommandList label={t('chat.draftStarters.label')} className="h-64">
            <CommandEmpty>{t('chat.draftStarters.empty')}</CommandEmpty>
            {sections.map(([section, heading]) => {
              // A section without starters is left out together with its heading. The value of an
              // item joins section, label and name, so a command and a skill both called "review"
              // stay apart as "command review review" and "skill review review".
              const starters = pinnable.filter((starter) => starter.section === section)
              return (
                starters.length > 0 && (
                  <CommandGroup key={section} heading={t(heading)}>
                    {starters.map((starter) => (
                      <CommandItem
                        key={draftPresetKey(starter.ref)}
                        value={`${section} ${starter.label} ${starter.ref.name}`}
                        onSelect={() => onPick(starter)}
                      >
                        <bdi className="truncate">{starter.label}</bdi>
                      </CommandItem>
                    ))}
                  </CommandGroup>
                )
              )
            })}
          </CommandList>
        </Command>
      </DialogContent>
    </Dialog>
  )
}
