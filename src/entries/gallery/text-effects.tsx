/*
 * Shows each variant that `textEffectVariants` lists, and next to a spinner the values of three
 * ticker hooks. `Ticking` keeps no state of its own: seconds, clock time and dots are worked out
 * from what the hooks return.
 */
import { Spinner } from '../../ui/spinner'
import { TextEffect, textEffectVariants } from '../../ui/text/text-effect'
import { useMinuteClock, useSecondTick, useTickerFrame } from '../../ui/use-ticker'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Text effects and the ticker',
  sections: [
    { title: 'Text effects', render: Effects },
    { title: 'In step with the ticker', render: Ticking },
  ],
}

function Effects() {
  return (
    <ul className="flex flex-col items-start gap-3">
      {textEffectVariants.map(({ variant }) => (
        <li key={variant} className="flex items-baseline gap-4">
          <span className="w-36 text-meta text-muted-foreground">{variant}</span>
          <TextEffect variant={variant}>Looking at upload.ts</TextEffect>
        </li>
      ))}
    </ul>
  )
}

/**
 * Taken when the module loads, so the count doesn't begin again at 0 when the section is mounted
 * anew.
 */
const startedAt = Date.now()

function Ticking() {
  // Both times are in milliseconds: a tick 2600 after `startedAt` gives 3.
  const seconds = Math.round((useSecondTick(true) - startedAt) / 1000)
  const minute = new Date(useMinuteClock()).toLocaleTimeString([], { timeStyle: 'short' })
  const frame = useTickerFrame(true, 4)
  return (
    <div className="flex items-center gap-4 tabular-nums">
      <Spinner />
      <span>{Math.max(0, seconds)} s</span>
      <span>{minute}</span>
      <span className="w-6">{'.'.repeat(frame)}</span>
    </div>
  )
}
