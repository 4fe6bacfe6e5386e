import { speechRate } from '../../src/contract/speech-format'

// Where a recording can be cut without cutting a word. Positions are in bytes.

const bytesPerSecond = speechRate * 2
const frame = bytesPerSecond / 50
/** Frames of 20 ms that are quiet one after the other. */
const pauseFrames = 10
/** A piece has at least this much speech, so that the service knows what it is about. */
const shortestPiece = 8 * bytesPerSecond
/** Speech without a pause is cut where it is quietest. */
const longestBreath = 25 * bytesPerSecond
/** What services take at once: 25 MB are some 13 minutes. */
const longestPiece = 600 * bytesPerSecond

/** Below this loudness nobody speaks: the noise of a microphone that is off. */
const silence = 30

/** The end of the piece that is over, up to the last pause; 0 while there is none. */
export function findPieceEnd(samples: Buffer): number {
  const piece = samples.subarray(0, longestPiece)
  if (piece.length < shortestPiece) return 0
  const loudness = measure(piece)
  // The loudest moments may be a knock on the table.
  const voice = loudness.toSorted()[Math.floor(loudness.length * 0.9)]!
  const quiet = Math.max(silence, voice * 0.1)
  const first = shortestPiece / frame
  let run = 0
  for (let index = loudness.length - 1; index >= first - pauseFrames; index -= 1) {
    run = loudness[index]! <= quiet ? run + 1 : 0
    if (run === pauseFrames) return (index + pauseFrames / 2) * frame
  }
  if (piece.length < longestBreath) return 0
  let quietest = first
  for (let index = first; index < loudness.length; index += 1) if (loudness[index]! < loudness[quietest]!) quietest = index
  return (quietest + 1) * frame
}

export function isSilent(samples: Buffer): boolean {
  return measure(samples).every((loudness) => loudness < silence)
}

/** Of each whole frame. */
function measure(samples: Buffer): Float32Array {
  const loudness = new Float32Array(Math.ceil(samples.length / frame))
  for (let index = 0; index < loudness.length; index += 1) {
    const end = Math.min((index + 1) * frame, samples.length - 1)
    let sum = 0
    for (let at = index * frame; at < end; at += 2) sum += samples.readInt16LE(at) ** 2
    loudness[index] = Math.sqrt(sum / (frame / 2))
  }
  return loudness
}
