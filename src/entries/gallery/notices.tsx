/*
 * Supplies a gallery page that shows toasts, badges, loading marks, placeholders, panel notices, a
 * card and a failing view with fixed sample content. The exported object pairs each section title
 * with the component that draws it. The sections pass nothing to one another: toasts go out
 * through the imported toast object when a button is pressed, the card and the failing view each
 * keep one boolean of their own, and the rest is static markup.
 */
import { useState } from 'react'
import { ScopeChip, StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { Card, CardContent, CardHeader, CardTitle } from '../../ui/card'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../ui/collapsible'
import { ErrorBoundary } from '../../ui/error-boundary'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { Skeleton } from '../../ui/skeleton'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import type { GalleryPage } from './gallery-page'

/**
 * Each render field holds the component itself and is not called here. The components are function
 * declarations, which are hoisted, so this object can name them before they appear below.
 */
export const page: GalleryPage = {
  title: 'Notices, badges and cards',
  sections: [
    { title: 'Toasts', render: Toasts },
    { title: 'Badges', render: Badges },
    { title: 'Loading', render: Loading },
    { title: 'In place of what isn’t there', render: Placeholders },
    { title: 'At the edge of a panel', render: PanelNotices },
    { title: 'Card and collapsible', render: Cards },
    { title: 'A view that fails', render: FailingView },
  ],
}

/**
 * Builds the row of buttons from pairs of a name and a handler. The names double as React keys, so
 * they must differ. TypeScript widens each pair to an array of string or function, which is why
 * the name goes through String() and the handler is cast.
 */
function Toasts() {
  // One action serves several toasts. Where it is spread with another label, onClick is kept, so
  // pressing “Manage worktrees” also reports “Restored”.
  const undo = { label: 'Undo', onClick: () => toast.message('Restored') }
  // Loading and Done pass the same id, 'push', so both address one toast. With different ids they
  // would no longer be tied together.
  return (
    <div className="flex flex-wrap gap-2">
      {[
        ['Success', () => toast.success('Copied the link')],
        ['Error', () => toast.error('The branch could not be pushed', { description: 'The remote has commits that you don’t have.' })],
        ['Warning', () => toast.warning('The agent has used most of its context')],
        ['Info', () => toast.info('A new version is ready', { duration: Infinity, action: { label: 'Restart', onClick: () => {} } })],
        ['Message', () => toast.message('Deleted “Rename the region setting”', { action: undo })],
        [
          'Long button',
          () => toast.warning('This answer can’t be read aloud', { action: { ...undo, label: 'Set up dictation and reading aloud' } }),
        ],
        ['Two buttons', () => toast.success('Archived 2 sessions', { action: undo, cancel: { ...undo, label: 'Manage worktrees' } })],
        ['Loading', () => toast.loading('Pushing', { id: 'push', description: 'Two commits', action: undo })],
        ['Done', () => toast.success('Pushed', { id: 'push' })],
      ].map(([name, show]) => (
        <Button key={String(name)} variant="outline" size="sm" onClick={show as () => void}>
          {String(name)}
        </Button>
      ))}
    </div>
  )
}

/**
 * The last StatusBadge passes no tone, so it shows how the component looks by default next to the
 * four named tones.
 */
function Badges() {
  return (
    <div className="flex flex-wrap gap-2">
      <StatusBadge tone="success">Connected</StatusBadge>
      <StatusBadge tone="warning">Needs a key</StatusBadge>
      <StatusBadge tone="error">Failed</StatusBadge>
      <StatusBadge tone="info">Update ready</StatusBadge>
      <StatusBadge>From the environment</StatusBadge>
      <ScopeChip>Project</ScopeChip>
    </div>
  )
}

function Placeholders() {
  // Has no click handler, since it is only here to fill the action slot of the failed placeholder.
  const retry = (
    <Button variant="outline" size="sm">
      Refresh
    </Button>
  )
  return (
    <div className="grid grid-cols-3 divide-x rounded-lg border">
      <Placeholder icon="git-commit" title="No changes">
        Everything is committed.
      </Placeholder>
      <Placeholder isBusy>Loading files…</Placeholder>
      <Placeholder isFailure title="The history could not be loaded" action={retry}>
        The server does not answer.
      </Placeholder>
    </div>
  )
}

function PanelNotices() {
  const stop = (
    <Button variant="outline" size="xs">
      Stop
    </Button>
  )
  return (
    <div className="rounded-lg border">
      <PanelNotice actions={stop}>Running</PanelNotice>
      <PanelNotice tone="warning" title="Merge: 1 file in conflict">
        Resolve it, or let the agent do it.
      </PanelNotice>
      <PanelNotice tone="failure" title="“main” was not pushed">
        The remote has commits that you don’t have.
      </PanelNotice>
    </div>
  )
}

/**
 * The middle Skeleton passes no width and falls back to the component's own, between bars of 40%
 * and 80% of the column.
 */
function Loading() {
  return (
    <div className="flex max-w-sm flex-col gap-2">
      <div className="flex items-center gap-2 text-muted-foreground">
        <Spinner /> Loading branches
      </div>
      <Skeleton className="w-2/5" />
      <Skeleton />
      <Skeleton className="w-4/5" />
    </div>
  )
}

function Cards() {
  // This one flag drives both the Collapsible and the direction of the arrow, so the two can't
  // disagree. The Collapsible is controlled: without setOpen as its onOpenChange, the trigger
  // would have no effect on the flag.
  const [isOpen, setOpen] = useState(true)
  return (
    <Card className="max-w-md">
      <CardHeader>
        <CardTitle>harbor-api</CardTitle>
        <p className="text-meta text-muted-foreground">12 sessions, 2 at work</p>
        <IconButton data-slot="card-action" icon="more-2" label="More" className="-me-1.5 -mt-1" />
      </CardHeader>
      <CardContent className="-mx-2">
        <Collapsible open={isOpen} onOpenChange={setOpen}>
          <CollapsibleTrigger>
            Setup commands
            <Icon name={isOpen ? 'arrow-up-s' : 'arrow-down-s'} className="text-muted-foreground" />
          </CollapsibleTrigger>
          <CollapsibleContent className="px-2 py-1 font-mono text-code text-muted-foreground">npm ci</CollapsibleContent>
        </Collapsible>
      </CardContent>
    </Card>
  )
}

/**
 * Breaks its child on purpose by handing Plan null in place of its steps. The button stays outside
 * the ErrorBoundary, so it can still be pressed once Plan has failed. A React boundary holds on to
 * its error until it is reset, so whether Plan comes back after “Mend it” depends on ErrorBoundary
 * and not on the new steps alone.
 */
function FailingView() {
  const [isBroken, setBroken] = useState(false)
  return (
    <div className="flex flex-col items-start gap-2">
      <Button variant="outline" size="sm" onClick={() => setBroken(!isBroken)}>
        {isBroken ? 'Mend it' : 'Break it'}
      </Button>
      <ErrorBoundary>
        <Plan steps={isBroken ? null : ['Read the code', 'Retry once']} />
      </ErrorBoundary>
    </div>
  )
}

function Plan({ steps }: { steps: string[] | null }) {
  // Has to be thrown while rendering, because React boundaries don't catch errors from event
  // handlers. Only null gets here: an empty array is truthy and would give an empty paragraph.
  if (!steps) throw new Error('The plan has no steps')
  return <p>{steps.join(', ')}</p>
}
