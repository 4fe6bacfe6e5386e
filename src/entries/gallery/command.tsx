/*
 * Shows the command list twice: as a small palette with groups, a shortcut, a disabled item and a
 * text for no match, and as a list of 500 branches. Both are built from the same parts, with the
 * search field and the list inside one Command. The palette writes down what was run last, so that
 * a choice can be seen and tested.
 */
import { useState } from 'react'
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandSeparator,
  CommandShortcut,
} from '../../ui/popups/command'
import { Icon } from '../../ui/icons/icon'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Command lists',
  sections: [
    { title: 'Groups and shortcuts', render: Palette },
    { title: '500 items', render: LongList },
  ],
}

function Palette() {
  // The setter is handed to the items as onSelect itself, so what an item passes on when chosen
  // appears after "Ran:". The first item also has the keyword 'chat', a word that its name doesn't
  // contain.
  const [lastCommand, setLastCommand] = useState('Nothing')
  return (
    <div className="flex max-w-md flex-col gap-2">
      <div className="rounded-lg border border-border">
        <Command label="Commands">
          <CommandInput placeholder="Search commands" />
          <CommandList label="Commands">
            <CommandEmpty>No command has this name. Try another word.</CommandEmpty>
            <CommandGroup heading="Session">
              <CommandItem value="New session" keywords={['chat']} onSelect={setLastCommand}>
                <Icon name="chat-new" />
                New session
                <CommandShortcut>Ctrl N</CommandShortcut>
              </CommandItem>
              <CommandItem value="Rename session" onSelect={setLastCommand}>
                <Icon name="edit" />
                Rename session
              </CommandItem>
              <CommandItem value="Share session" disabled onSelect={setLastCommand}>
                <Icon name="link" />
                Share session
              </CommandItem>
            </CommandGroup>
            <CommandSeparator />
            <CommandGroup heading="View">
              <CommandItem value="Next theme" onSelect={setLastCommand}>
                <Icon name="palette" />
                Next theme
              </CommandItem>
            </CommandGroup>
          </CommandList>
        </Command>
      </div>
      <span>
        Ran: <output>{lastCommand}</output>
      </span>
    </div>
  )
}

function LongList() {
  const [isOpen, setOpen] = useState(false)
  // The 500 items are not built until somebody asks for them, so opening the page doesn't pay for
  // them. Nothing sets this back to false, so the list stays once it is shown.
  if (!isOpen) {
    return (
      <button type="button" className="self-start underline" onClick={() => setOpen(true)}>
        Show branches
      </button>
    )
  }
  // The index starts at 0 and the names at 1, so they run from feature/1 to feature/500. The value
  // and the visible text are built alike, so a search for what can be read finds the item.
  return (
    <div className="max-w-md rounded-lg border border-border">
      <Command label="Branches">
        <CommandInput placeholder="Search branches" />
        <CommandList label="Branches">
          <CommandEmpty>No branch has this name.</CommandEmpty>
          <CommandGroup>
            {Array.from({ length: 500 }, (_, index) => (
              <CommandItem key={index} value={`feature/${index + 1}`}>
                feature/{index + 1}
              </CommandItem>
            ))}
          </CommandGroup>
        </CommandList>
      </Command>
    </div>
  )
}
