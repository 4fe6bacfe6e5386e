import { useId, useState } from 'react'
import { settleFocus, useAwaitedFocus } from '../../shell/awaited-focus'
import {
  registerContextSurface,
  useContextSurfaceViews,
  useSurfaceFrame,
  type SurfacePlace,
} from '../../shell/context-panel/context-surface-views'
import { registerFullPage } from '../../shell/layout-views'
import { useTickerCount } from '../../ui/use-ticker'

// Plain views for the places of the window, so that tests can open, move and close panels without knowing any feature.

export function enterPlainViews(): void {
  // What the features have entered gives way. Chats have no button, and disturb nobody.
  useContextSurfaceViews.setState(({ surfaces: { chat } }) => ({ surfaces: chat ? { chat } : {}, fileTree: null }))
  registerFullPage('isSourceBoardOpen', { load: async () => PlainPage })
  for (const mode of ['notes', 'browser', 'terminal', 'walkthrough', 'pr'] as const) {
    registerContextSurface(mode, { load: async () => PlainSurface })
  }
  // Keys would wait for a terminal, notes or an address that never come.
  useAwaitedFocus.subscribe(({ place }) => (place === 'terminal' || place === 'notes' || place === 'browser') && settleFocus(place))
}

function PlainPage() {
  return <h1 className="p-4 text-title">The board</h1>
}

let lastBirth = 0

/** Tells whether it is still the same view, whether it rests, and keeps what is typed in it. */
function PlainSurface({ tab, visible }: SurfacePlace) {
  const id = useId()
  const [birth] = useState(() => (lastBirth += 1))
  const beats = useTickerCount(true, 'beat')
  const { isInteractive } = useSurfaceFrame()
  return (
    <div className="flex flex-col gap-2 p-4">
      <p data-testid="plain-surface" data-beats={beats} data-resting={!visible || !isInteractive}>
        View {birth} of {tab.id}
      </p>
      <label htmlFor={id} className="text-muted-foreground">
        Text
      </label>
      <input id={id} className="h-8 rounded-md border bg-transparent px-2" />
    </div>
  )
}
