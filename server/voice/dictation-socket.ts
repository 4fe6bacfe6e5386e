/*
 * Takes recordings over one WebSocket and answers with their text. A message that fits the schema
 * goes to `take`, which starts, feeds, finishes or ends a recording; the samples go on to a
 * RunningTranscript, whose callbacks send partial text and trouble back. The connection's state is
 * the map of recordings by id, where an entry stays from its start until its text, an error, a
 * cancel or the closing of the socket. After the first "finish" a recording takes no more chunks.
 */
import type { RawData, WebSocket } from 'ws'
import { longestSpeech, speechRate } from '../../src/contract/speech-format'
import { chunksPerAck, type DictationAnswer, dictationRequest, type DictationRequest } from '../../src/contract/voice'
import { parseJson } from '../../src/lib/parse-json'
import type { Log } from '../log'
import { RunningTranscript, type Transcribe } from './running-transcript'
import { SpeechFailure } from './speech-service'

/**
 * Counted for each connection, as each has a map of its own.
 */
const mostRecordings = 8
/** The window stops by itself at the limit, a little late perhaps. */
const longestRecording = (longestSpeech + 10) * speechRate * 2
/** While a transcript is awaited, the window hears this often that the connection still stands. */
const signOfLife = 10_000

/**
 * `chunks` is the number accepted so far and thus the `seq` expected next; `size` is in bytes, two
 * for each sample.
 */
type Recording = { transcript: RunningTranscript; chunks: number; size: number; isFinishing: boolean }

/** Gives a new recording its speech service, or throws a SpeechFailure. `onDownload`: of the model that it needs, in percent. */
type OpenService = (onDownload: (percent: number | null) => void) => Transcribe

export function serveDictation(socket: WebSocket, open: OpenService, log: Log): void {
  const recordings = new Map<string, Recording>()
  // Transcripts and downloads can still report after the socket has closed; such answers are
  // dropped.
  const say = (answer: DictationAnswer) => {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(answer))
  }

  // Does nothing for an unknown id, which `start` and `fail` rely on.
  function end(dictationId: string): void {
    recordings.get(dictationId)?.transcript.close()
    recordings.delete(dictationId)
  }

  // Only a SpeechFailure has a message meant for the window. Any other error goes to the log, and
  // the window gets a general sentence.
  function fail(dictationId: string, error: unknown): void {
    end(dictationId)
    const isExpected = error instanceof SpeechFailure
    if (!isExpected) log.warn('voice', 'A recording could not be transcribed', error)
    const { message, trouble } = isExpected
      ? error
      : new SpeechFailure('The recording could not be transcribed.', { code: 'server-failed' })
    say({ type: 'error', dictationId, error: message, trouble })
  }

  function start(dictationId: string): void {
    // A start with an id in use replaces that recording. Ending it before the count lets one of 8
    // be started anew, as only 7 are left by then.
    end(dictationId)
    if (recordings.size >= mostRecordings)
      return fail(dictationId, new SpeechFailure('Too many recordings are under way.', { code: 'speech-busy' }))
    let toldPercent: number | null = null
    const onDownload = (percent: number | null) => {
      if (percent !== toldPercent) say({ type: 'download', dictationId, percent })
      toldPercent = percent
    }
    // `open` may throw for want of a service. The recording is not in the map yet, so `fail` has
    // only to tell the window.
    try {
      const transcript = new RunningTranscript(open(onDownload), {
        onText: (text) => say({ type: 'partial', dictationId, text }),
        onTrouble: (error, trouble) => say({ type: 'trouble', dictationId, error, trouble }),
      })
      recordings.set(dictationId, { transcript, chunks: 0, size: 0, isFinishing: false })
      say({ type: 'ack', dictationId })
    } catch (error) {
      fail(dictationId, error)
    }
  }

  async function finish(dictationId: string, recording: Recording, finalSeq: number): Promise<void> {
    // A repeated "finish" must not lead to a second final text.
    if (recording.isFinishing) return
    recording.isFinishing = true
    // A text with a gap in it would pass for the whole.
    if (recording.chunks !== finalSeq + 1)
      return fail(dictationId, new SpeechFailure('Parts of the recording did not arrive.', { code: 'speech-lost' }))
    // Each sign promises the next within 20 seconds and comes every 10, so a late one does not
    // look like a lost connection. The first goes out at once, as the interval starts with a
    // pause.
    const tellOfLife = () => say({ type: 'finish_accepted', dictationId, timeoutMs: signOfLife * 2 })
    tellOfLife()
    const timer = setInterval(tellOfLife, signOfLife)
    try {
      const text = await recording.transcript.finish()
      // While the text was awaited, the recording may have been cancelled or replaced under the
      // same id. Comparing the object, not the id, keeps an old text from ending the new
      // recording.
      if (recordings.get(dictationId) !== recording) return
      end(dictationId)
      say({ type: 'final', dictationId, text })
    } catch (error) {
      if (recordings.get(dictationId) === recording) fail(dictationId, error)
    } finally {
      clearInterval(timer)
    }
  }

  function take(request: DictationRequest): void {
    const { dictationId } = request
    if (request.type === 'start') return start(dictationId)
    if (request.type === 'cancel') return end(dictationId)
    const recording = recordings.get(dictationId)
    if (request.type === 'finish') {
      if (recording) void finish(dictationId, recording, request.finalSeq)
      else fail(dictationId, new SpeechFailure('The recording did not arrive.', { code: 'speech-lost' }))
      return
    }
    // Chunks count only in order. After a gap all later ones are dropped until the missing one
    // comes, and a chunk sent twice is ignored; without the missing one, `finish` finds too few.
    if (!recording || recording.isFinishing || request.seq !== recording.chunks) return
    const samples = Buffer.from(request.audio, 'base64')
    // A chunk beyond the limit is not counted either, so a `finalSeq` that includes it ends in an
    // error and not in a shortened text.
    if (recording.size + samples.length > longestRecording) return
    recording.chunks += 1
    recording.size += samples.length
    recording.transcript.add(samples)
    if (recording.chunks % chunksPerAck === 0) say({ type: 'ack', dictationId })
  }

  socket.on('message', (data) => {
    const request = readRequest(data)
    if (request) take(request)
  })
  socket.on('close', () => {
    // Nobody is left to read the texts, so their transcripts are closed.
    for (const id of [...recordings.keys()]) end(id)
  })
  say({ type: 'ready' })
}

function readRequest(data: RawData): DictationRequest | null {
  return dictationRequest.safeParse(parseJson(String(data))).data ?? null
}
