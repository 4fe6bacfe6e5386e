/*
 * Draws the icon component in several sizes and colours, then the whole set of icons by name, and
 * last the logo. The first two sections are fixed markup computed from lists; the logo section
 * keeps a counter whose one purpose is to start the entrance again.
 */
import { useState } from 'react'
import { AnimatedLogo } from '../../ui/icons/animated-logo'
import { Button } from '../../ui/button'
import { drawnIcons } from '../../ui/icons/drawn-icons'
import { Icon, type IconName } from '../../ui/icons/icon'
import { iconNames } from '../../ui/icons/icon-names'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Icons and logo',
  sections: [
    { title: 'Sizes and colours', render: Sizes },
    { title: 'Every icon', render: EveryIcon },
    { title: 'Logo', render: Logo },
  ],
}

/**
 * An icon without a `className` stands between the sized ones, so the component's own size can be
 * compared with them.
 */
function Sizes() {
  return (
    <div className="flex items-center gap-4">
      <Icon name="git-pull-request" className="size-3" />
      <Icon name="git-pull-request" className="size-3.5" />
      <Icon name="git-pull-request" />
      <Icon name="git-pull-request" className="size-5" />
      <Icon name="git-pull-request" className="text-muted-foreground" />
      <Icon name="git-pull-request" className="text-success" />
      <Icon name="arrow-right" />
    </div>
  )
}

function EveryIcon() {
  // Names come from two sources, and `Object.keys` gives plain strings, hence the cast. Each name
  // is also the React key of its item, so no name may occur in both lists.
  const names = [...iconNames, ...(Object.keys(drawnIcons) as IconName[])]
  return (
    <ul className="grid grid-cols-[repeat(auto-fill,minmax(8.5rem,1fr))] gap-x-4 gap-y-1">
      {names.map((name) => (
        <li key={name} className="flex h-7 items-center gap-2 text-micro text-muted-foreground">
          <Icon name={name} className="text-foreground" />
          <span className="truncate">{name}</span>
        </li>
      ))}
    </ul>
  )
}

function Logo() {
  // The counter is the `key` of the first logo. Going from 0 to 1 makes React drop that logo and
  // mount a new one, which plays the entrance from its start; a changed prop alone would keep the
  // old instance. The second logo has no such key and stays mounted.
  const [entrances, setEntrances] = useState(0)
  return (
    <div className="flex items-center gap-4">
      <AnimatedLogo key={entrances} isAnimated />
      <AnimatedLogo width={32} height={32} />
      <Button variant="outline" size="sm" onClick={() => setEntrances(entrances + 1)}>
        Enter again
      </Button>
    </div>
  )
}
