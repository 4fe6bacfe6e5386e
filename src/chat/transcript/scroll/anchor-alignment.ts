import type { TranscriptScroller } from './transcript-scroller'

export type Alignment = 'missing' | 'moved' | 'aligned'

const doneStreak = 2
/** Longer than it takes a turn's activity to unfold. */
const stableFrames = 15
const mostFrames = 90

/**
 * Aligns once a frame until it holds: rows are drawn, measured and unfolded on the way. Answers whether the place was reached;
 * the reader, or another alignment, may have something else in mind.
 */
export function alignToAnchor(scroller: TranscriptScroller, align: () => Alignment): Promise<boolean> {
  scroller.interrupt()
  scroller.releaseAutoFollow()
  return new Promise((resolve) => {
    let [frames, streak, frame] = [0, 0, 0]
    let isStopped = false
    const stop = (isReached: boolean) => {
      isStopped = true
      cancelAnimationFrame(frame)
      stopListening()
      resolve(isReached)
    }
    const stopListening = scroller.on('input', () => stop(frames > 0))
    const step = () => {
      scroller.sync()
      if (isStopped) return
      const alignment = align()
      frames += 1
      streak = alignment === 'aligned' ? streak + 1 : 0
      if (streak === doneStreak) resolve(true)
      if (alignment === 'missing' || streak >= stableFrames || frames >= mostFrames) stop(alignment !== 'missing')
      else frame = requestAnimationFrame(step)
    }
    frame = requestAnimationFrame(step)
  })
}
