/*
 * Shows the menu components in the settings they are used in: a dropdown with a submenu, a radio
 * group, a context menu, a menu inside a dialog and a very long list. The first three keep the
 * last choice in state of their own and print it, so that the effect of a selection can be seen on
 * the page. The last two record nothing and are there for how the popup opens, lies and scrolls.
 */
import { useState } from 'react'
import { Button } from '../../ui/button'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../ui/popups/context-menu'
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from '../../ui/dialogs/dialog'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import type { GalleryPage } from './gallery-page'

/**
 * Each section is a component with its own state, so a choice in one menu leaves the others as
 * they are.
 */
export const page: GalleryPage = {
  title: 'Menus',
  sections: [
    { title: 'Dropdown', render: SessionMenu },
    { title: 'One of several', render: VariantMenu },
    { title: 'Context menu', render: RowMenu },
    { title: 'In a dialog', render: MenuInDialog },
    { title: '500 items', render: LongMenu },
  ],
}

/**
 * Brings together the kinds of item a menu can hold: with an icon, disabled, inset without an
 * icon, destructive, and a submenu. Choices from the submenu end up in the same state as those of
 * the menu itself.
 */
function SessionMenu() {
  const [lastChoice, setLastChoice] = useState('Nothing')
  // Takes two steps: `choose('Pin')` merely returns a handler, and the state is set when that
  // handler runs. Setting it directly would change state while rendering. The disabled item has a
  // handler as well, so "Share" appearing as the choice would show that it could be selected after
  // all.
  const choose = (name: string) => () => setLastChoice(name)
  return (
    <div className="flex items-center gap-4">
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton icon="more-2" label="Session" hasTooltip={false} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start" className="w-52">
          <DropdownMenuLabel>Retry failed uploads</DropdownMenuLabel>
          <DropdownMenuItem onSelect={choose('Rename')}>
            <Icon name="edit" />
            Rename
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={choose('Pin')}>
            <Icon name="pushpin-2" />
            Pin
          </DropdownMenuItem>
          <DropdownMenuItem disabled onSelect={choose('Share')}>
            <Icon name="link" />
            Share
          </DropdownMenuItem>
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>
              <Icon name="folder" />
              Move to
            </DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <DropdownMenuItem onSelect={choose('Move to harbor-api')}>harbor-api</DropdownMenuItem>
              <DropdownMenuItem onSelect={choose('Move to sundial-web')}>sundial-web</DropdownMenuItem>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
          <DropdownMenuItem inset onSelect={choose('Copy link')}>
            Copy link
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem variant="destructive" onSelect={choose('Delete')}>
            <Icon name="delete-bin" />
            Delete
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <span>
        Chosen: <output>{lastChoice}</output>
      </span>
    </div>
  )
}

/**
 * The menu is asked to open above its trigger, and one label is far longer than the menu's fixed
 * width, which shows how an item wraps.
 */
function VariantMenu() {
  // Must equal the `value` of one of the radio items, or none is marked. The trigger prints this
  // value and not the item's label, so the long entry reads "Aria 3 longest".
  const [variant, setVariant] = useState('high')
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" className="self-start">
          Aria 3 {variant}
          <Icon name="arrow-down-s" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" align="start" className="w-64">
        <DropdownMenuRadioGroup value={variant} onValueChange={setVariant}>
          <DropdownMenuRadioItem value="low">Low</DropdownMenuRadioItem>
          <DropdownMenuRadioItem value="high">High</DropdownMenuRadioItem>
          <DropdownMenuRadioItem value="longest">
            Thinks as long as it wants to, for questions that have time until tomorrow
          </DropdownMenuRadioItem>
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * The trigger draws itself as the button passed in `render` and puts its children inside it. The
 * row keeps its tint while the menu is open through the `data-popup-open` variant. The items are
 * the dropdown's own, placed in the context menu's content.
 */
function RowMenu() {
  const [lastChoice, setLastChoice] = useState('Nothing')
  return (
    <ContextMenu>
      <ContextMenuTrigger
        render={
          <button
            type="button"
            className="flex h-8 w-full max-w-sm items-center rounded-md px-2 hover:bg-hover data-popup-open:bg-selection"
          />
        }
      >
        upload.ts
        <span className="ms-auto text-meta text-muted-foreground">Chosen: {lastChoice}</span>
      </ContextMenuTrigger>
      <ContextMenuContent className="w-44">
        <DropdownMenuItem onSelect={() => setLastChoice('Open')}>Open</DropdownMenuItem>
        <DropdownMenuItem onSelect={() => setLastChoice('Copy path')}>Copy path</DropdownMenuItem>
      </ContextMenuContent>
    </ContextMenu>
  )
}

/**
 * Here one popup opens out of another: the menu has to lie above the dialog, and the dialog has to
 * remain while the menu is used. The items have no handler, so selecting one changes nothing in
 * the dialog. Names serve as keys and must therefore differ.
 */
function MenuInDialog() {
  return (
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="outline" size="sm" className="self-start">
          Open dialog
        </Button>
      </DialogTrigger>
      <DialogContent className="max-w-sm">
        <DialogTitle>Move session</DialogTitle>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="outline" size="sm" className="self-start">
              Project
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start">
            {['harbor-api', 'sundial-web', 'notes', 'atlas', 'lantern', 'orchard', 'quarry', 'signal'].map((name) => (
              <DropdownMenuItem key={name}>{name}</DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Shows what a menu does with far more items than fit the window. The elements are created
 * whenever this component renders, whether the menu is open or not. The index can serve as the key
 * because the list is never reordered, and it is raised by one for the label, so the items run
 * from `feature/1` to `feature/500`.
 */
function LongMenu() {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" size="sm" className="self-start">
          Branch
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        {Array.from({ length: 500 }, (_, index) => (
          <DropdownMenuItem key={index}>
            <Icon name="git-branch" />
            feature/{index + 1}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
