/*
 * Gathers frames and hands them on as encoded batches. A frame either triggers a flush at once or
 * waits for the timer, a full batch or a frame that can't wait. Every flush sends all that waits,
 * in order, so no frame overtakes another.
 */
import { tunnelFrameTypes as types } from '../../contract/relay'
import type { Bytes } from './bytes'
import { longestPlaintext } from './encrypted-frames'
import { encodeFrameBatch, lengthSize } from './frame-batch'
import { typeOfFrame } from './tunnel-frames'

/** All others are waited for, or say something about those before them. */
const batchableTypes = new Set<number>([types.HttpBody, types.HttpResponse, types.StreamEnd, types.WsText, types.WsBinary])

const usualWindow = 5

type FrameBatcherOptions = {
  sendBatch(batch: Bytes): void
  windowMs?: number
  maxBatchBytes?: number
  maxBatchFrames?: number
  now?(): number
  setTimer?(callback: () => void, delay: number): unknown
  clearTimer?(timer: unknown): void
}

type FrameBatcher = { enqueue(frame: Bytes): void; flush(): void; dispose(): void }

/** The first frame after a pause goes at once. Those that follow within the window go together. */
export function createFrameBatcher(options: FrameBatcherOptions): FrameBatcher {
  const { sendBatch, windowMs = usualWindow, maxBatchBytes = 64 * 1024, maxBatchFrames = 64 } = options
  const {
    now = () => Date.now(),
    setTimer = setTimeout,
    clearTimer = (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
  } = options
  let waiting: Bytes[] = []
  let waitingBytes = 0
  let timer: unknown = null
  let flushedAt = 0
  let isDisposed = false

  function stopTimer(): void {
    if (timer !== null) clearTimer(timer)
    timer = null
  }

  function flush(): void {
    stopTimer()
    if (waiting.length === 0) return
    // The state is reset before sending, so a frame that is enqueued during the call starts a new
    // batch.
    const frames = waiting
    waiting = []
    waitingBytes = 0
    flushedAt = now()
    sendBatch(encodeFrameBatch(frames))
  }

  return {
    enqueue(frame) {
      if (isDisposed) return
      const size = lengthSize + frame.length
      // Sends what waits before this frame would make the batch too long to encode. The 1 is for
      // the tag.
      if (waiting.length > 0 && 1 + waitingBytes + size > longestPlaintext) flush()
      // With a window of 5 and a flush at 100, a frame at 105 goes at once, while one at 103 waits
      // until 108 at the latest.
      const isFirst = waiting.length === 0 && now() - flushedAt >= windowMs
      waiting.push(frame)
      waitingBytes += size
      const isFull = waitingBytes >= maxBatchBytes || waiting.length >= maxBatchFrames
      // The timer runs from the first frame that waits; later ones don't put it off.
      if (isFirst || isFull || !batchableTypes.has(typeOfFrame(frame))) flush()
      else timer ??= setTimer(flush, windowMs)
    },
    flush,
    // Drops what waits without sending it.
    dispose() {
      isDisposed = true
      stopTimer()
      waiting = []
      waitingBytes = 0
    },
  }
}
