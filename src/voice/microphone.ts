// oxlint-disable-next-line import/default -- the build makes the address of the worklet's script the default export
import workletAddress from './speech-worklet?worker&url'
import type { TranslationKey } from '../i18n/translate'
import { lacksSockets } from '../runtime/endpoint'
import { takeVoiceTurn } from './voice-turn'

export type Microphone = {
  /** Resolves when the last segment has been handed over. */
  stop(): Promise<void>
}

type MicrophoneEvents = {
  onSegment(segment: Int16Array): void
  /** The microphone was unplugged, or the permission was taken back. */
  onGone(): void
  /** Another window speaks or listens now. */
  onTurnLost(): void
}

/** A browser whose audio has fallen asleep doesn't answer any more. */
const longestGoodbye = 1_000

/** Once there is a microphone, audio runs at once, on a busy machine a little later. */
const longestStart = 8_000

/** Firefox hears nothing on a machine without a sound output. */
class MissingSoundOutput extends Error {}

/** Nothing that is said would arrive at the server. */
class MissingSocket extends Error {}

async function waitUntilRunning(context: AudioContext): Promise<void> {
  const listening = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  await new Promise<void>((resolve, reject) => {
    timer = setTimeout(() => reject(new MissingSoundOutput()), longestStart)
    const look = () => context.state === 'running' && resolve()
    context.addEventListener('statechange', look, { signal: listening.signal })
    look()
  }).finally(() => {
    clearTimeout(timer)
    listening.abort()
  })
}

/** Rejects when there is no microphone, or none for this page, with an error for `describeMicrophoneError`. */
export async function openMicrophone({ onSegment, onGone, onTurnLost }: MicrophoneEvents): Promise<Microphone> {
  if (lacksSockets()) throw new MissingSocket()
  // The browser holds 0.1 s of the microphone: asked less often than that it has gaps, and asked all the time a busy machine is late.
  const context = new AudioContext({ latencyHint: 0.05 })
  const endTurn = takeVoiceTurn(onTurnLost)
  // A call or a sleep suspends it, and nothing wakes it again by itself. Where sound needs a press first, it waits for one.
  const wake = () => context.state !== 'running' && context.state !== 'closed' && void context.resume().catch(() => {})
  context.addEventListener('statechange', wake)
  document.addEventListener('visibilitychange', wake)
  const wanted = { channelCount: 1, noiseSuppression: true, echoCancellation: true, autoGainControl: true }
  const opening = navigator.mediaDevices.getUserMedia({ audio: wanted })
  // A phone that goes to sleep while its owner walks and talks would stop listening.
  const awake = 'wakeLock' in navigator ? navigator.wakeLock.request('screen').catch(() => null) : null
  const release = async () => {
    endTurn()
    document.removeEventListener('visibilitychange', wake)
    void awake?.then((lock) => lock?.release())
    const stream = await opening.catch(() => null)
    stream?.getTracks().forEach((track) => track.stop())
    await context.close()
  }
  try {
    wake()
    const running = opening.then(() => waitUntilRunning(context))
    const [stream] = await Promise.all([opening, context.audioWorklet.addModule(workletAddress), running])
    const node = new AudioWorkletNode(context, 'speech', { channelCount: 1, channelCountMode: 'explicit' })
    const ended = new Promise<void>((resolve) => {
      node.port.onmessage = ({ data }: MessageEvent<Int16Array>) => (data.length > 0 ? onSegment(data) : resolve())
    })
    context.createMediaStreamSource(stream).connect(node)
    // What isn't connected isn't played, and so not heard either. The node gives out silence.
    node.connect(context.destination)
    stream.getAudioTracks()[0]?.addEventListener('ended', onGone)
    return {
      async stop() {
        // oxlint-disable-next-line require-post-message-target-origin -- a worklet has no origin
        node.port.postMessage('stop')
        await Promise.race([ended, new Promise((resolve) => setTimeout(resolve, longestGoodbye))])
        // The browser never lets go of the node, and would keep the whole recording with it.
        node.port.onmessage = null
        node.port.close()
        await release()
      },
    }
  } catch (error) {
    void release()
    throw error
  }
}

/** From 0 to 1. */
export function measureLevel(segment: Int16Array): number {
  // Of speech, every fourth sample tells as much as all.
  const step = 4
  let sum = 0
  for (let index = 0; index < segment.length; index += step) sum += segment[index]! ** 2
  return Math.min(1, (2 * Math.sqrt((sum * step) / segment.length)) / 32768)
}

export function describeMicrophoneError(error: unknown): TranslationKey {
  if (error instanceof MissingSoundOutput) return 'chat.dictation.trouble.noOutput'
  if (error instanceof MissingSocket) return 'chat.dictation.trouble.needsLocalServer'
  const { name } = error as Error
  if (name === 'NotAllowedError') return 'chat.dictation.trouble.refused'
  // What Safari says.
  const isMissing = name === 'NotFoundError' || name === 'OverconstrainedError'
  return isMissing ? 'chat.dictation.trouble.noMicrophone' : 'chat.dictation.trouble.busy'
}
