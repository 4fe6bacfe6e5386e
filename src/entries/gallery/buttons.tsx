/*
 * Shows the kit's buttons: each variant in each size, with icons, as chips, as links and side by
 * side in a bar. The page object lists the sections, and the gallery draws each render function as
 * a component under its title. Apart from the chosen chip, nothing here keeps state or reacts to a
 * press.
 */
import { useState } from 'react'
import { Button, type ButtonSize, type ButtonVariant } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import type { GalleryPage } from './gallery-page'

/**
 * One row per variant. Seven variants in five sizes make 35 buttons, and a disabled one at the end
 * of each row makes 42. A variant added here gets its row without further change.
 */
const variants: ButtonVariant[] = ['default', 'secondary', 'outline', 'ghost', 'destructive', 'link', 'chip']
const sizes: ButtonSize[] = ['xs', 'sm', 'default', 'lg', 'touch']

/**
 * The render functions stand further down. That works because function declarations are hoisted,
 * whereas a const arrow function would not be ready yet when this object is built.
 */
export const page: GalleryPage = {
  title: 'Buttons',
  sections: [
    { title: 'Variants and sizes', render: Variants },
    { title: 'With icons', render: WithIcons },
    { title: 'Only an icon', render: IconButtons },
    { title: 'Chips', render: Chips },
    { title: 'In a text, and a link that looks like a button', render: Links },
    { title: 'Beside each other', render: Toolbar },
  ],
}

function Variants() {
  // An array is returned without a wrapper, so the rows become direct children of the gallery's
  // section and take their distance from its gap.
  return variants.map((variant) => (
    <div key={variant} className="flex flex-wrap items-center gap-3">
      {sizes.map((size) => (
        <Button key={size} variant={variant} size={size}>
          {size}
        </Button>
      ))}
      <Button variant={variant} disabled>
        disabled
      </Button>
    </div>
  ))
}

/**
 * Puts icons before the text, after it and on both sides, and a spinner in a disabled button, as
 * while something is being saved.
 */
function WithIcons() {
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Button size="sm">
        <Icon name="check" />
        Allow once
      </Button>
      <Button size="sm" variant="secondary">
        <Icon name="shield-check" />
        Always allow
      </Button>
      <Button size="sm" variant="ghost">
        <Icon name="git-branch" />
        retry-uploads
        <Icon name="arrow-down-s" />
      </Button>
      <Button size="sm" variant="outline" disabled>
        <Spinner />
        Saving
      </Button>
      <Button size="sm" variant="destructive">
        <Icon name="delete-bin" />
        Delete
      </Button>
      <Button size="sm" variant="ghost">
        Next
        <Icon name="arrow-right" />
      </Button>
    </div>
  )
}

/**
 * The button named More carries aria-expanded and data-popup-open by hand, so that its open state
 * can be seen without a popup. The last one overrides the size of both the button and its icon.
 */
function IconButtons() {
  return (
    <div className="flex flex-wrap items-center gap-1">
      <IconButton icon="search" label="Search" />
      <IconButton icon="layout-left" label="Hide the sidebar" />
      <IconButton icon="more-2" label="More" aria-expanded data-popup-open="" />
      <IconButton icon="add" label="New session" disabled />
      <IconButton icon="arrow-up" label="Send" variant="default" className="rounded-lg" />
      <IconButton icon="stop" label="Stop" variant="secondary" />
      <IconButton icon="settings-3" label="Settings" variant="outline" />
      <IconButton icon="close" label="Close" className="size-6" iconClassName="size-3.5" />
    </div>
  )
}

function Chips() {
  // Has to be one of the names in the list below, or no chip would start out pressed. One name is
  // held, so pressing a chip releases the one before. The disabled chip stands outside the list
  // and can't be chosen.
  const [chosen, setChosen] = useState('Open')
  return (
    <div className="flex flex-wrap gap-1.5">
      {['Open', 'Waiting for review', 'Merged'].map((name) => (
        <Button key={name} variant="chip" size="xs" aria-pressed={name === chosen} onClick={() => setChosen(name)}>
          {name}
        </Button>
      ))}
      <Button variant="chip" size="xs" disabled>
        Closed
      </Button>
    </div>
  )
}

/**
 * With asChild the anchor itself is the element that gets the button's look, so it stays a real
 * link with an address.
 */
function Links() {
  return (
    <div className="flex flex-col items-start gap-3">
      <p className="text-muted-foreground">
        The agent can’t read this folder. <LinkButton>Grant access</LinkButton> or choose another one.
      </p>
      <Button asChild variant="outline" size="sm">
        <a href="#release-notes">
          Release notes
          <Icon name="external-link" className="size-3.5" />
        </a>
      </Button>
    </div>
  )
}

/** How the kit sits in a bar of 44 px. */
function Toolbar() {
  // The two buttons with text may shrink and cut their text off when the bar gets narrow. The
  // empty element that grows pushes the last button to the far end.
  return (
    <div className="flex h-11 items-center gap-1 rounded-lg border px-2">
      <Button variant="ghost" size="sm" className="min-w-0 shrink bg-selection px-2.5 text-foreground">
        <span className="truncate">Retry failed uploads</span>
      </Button>
      <Button variant="ghost" size="sm" className="min-w-0 shrink px-2.5">
        <span className="truncate">Document the storage layer</span>
      </Button>
      <IconButton icon="add" label="New tab" />
      <div className="grow" />
      <IconButton icon="more-2" label="More actions" />
    </div>
  )
}
