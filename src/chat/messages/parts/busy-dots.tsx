import { mergeClassNames } from '../../../ui/class-names'
import { useTickerFrame } from '../../../ui/use-ticker'

const frames = ['.', '..', '...']

/** Behind a title while its work goes on. As wide as the longest frame, so nothing after it moves. */
export function BusyDots({ className }: { className?: string }) {
  const frame = useTickerFrame(true, frames.length)
  return (
    <>
      {'\u00a0'}
      <span data-busy-dots="" aria-hidden="true" className={mergeClassNames('inline-block w-[1em] whitespace-nowrap', className)}>
        {frames[frame]}
      </span>
    </>
  )
}
