import { speechFormat } from '../contract/speech-format'
import type { SpeechTrouble } from '../contract/speech-trouble'
import { chunksPerAck, dictationAnswer, type DictationAnswer, type DictationRequest } from '../contract/voice'
import { translateFailure } from '../i18n/translate-failure'
import { parseJson } from '../lib/parse-json'
import { randomId } from '../lib/random-id'
import { getRuntimeKey } from '../runtime/endpoint'
import { openRuntimeSocket } from '../runtime/socket'
import type { RuntimeSocket } from '../runtime/transport'
import { ensureRealtimeAuthToken } from '../runtime/url-token'
import { getRuntimeUrls } from '../runtime/urls'

type UploadEvents = {
  /** All of the text so far. */
  onText(text: string): void
  /** How much of the speech model has arrived, in percent; null: all, or none is needed. */
  onDownload(percent: number | null): void
  /** Why no words come at the moment, in a sentence; null: they do again. */
  onTrouble(sentence: string | null): void
}

/** One try to bring the recording to the server. */
type Stream = {
  dictationId: string
  socket: RuntimeSocket | null
  isAccepted: boolean
  /** Segments. */
  sent: number
  /** Of these the server has said that they arrived. */
  arrived: number
  hasAskedForText: boolean
  /** The text of an earlier try is worth more until this one has come as far. */
  shortestText: number
}

const patienceToConnect = 10_000
/** In milliseconds: a device that was carried out of reach has a connection that never closes, and never says anything again. */
const patience = 6_000
const longestPause = 3_000
/** After so many segments other work of the page gets its turn. */
const batch = 200

/**
 * Holds a recording and brings it to the server while it grows. Whenever the connection breaks, all of it is sent again from the
 * beginning: the server keeps nothing of a recording that it lost sight of.
 */
export class SpeechUpload {
  #stream: Stream | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #failures = 0
  readonly #server = getRuntimeKey()
  #ending: { resolve(text: string): void; reject(error: Error): void } | null = null

  constructor(
    private readonly events: UploadEvents,
    /** The sentence for a server that can't be reached. */
    private readonly lostSentence: string,
    /** Of 200 ms each, in base64. */
    readonly segments: string[] = [],
    /** Of the words known so far. */
    private textLength = 0,
  ) {}

  open(): void {
    void this.#connect()
  }

  /** Answers the form in which it travels. */
  add(segment: Int16Array): string {
    const bytes = new Uint8Array(segment.buffer, segment.byteOffset, segment.byteLength)
    // Spread out, they would take four times as long.
    const encoded = btoa(Reflect.apply(String.fromCharCode, null, bytes))
    this.segments.push(encoded)
    if (this.#stream) this.#flush(this.#stream)
    return encoded
  }

  /** The whole text. After a failure it can be asked for again. */
  finish(): Promise<string> {
    if (this.segments.length === 0) {
      this.close()
      return Promise.resolve('')
    }
    return new Promise((resolve, reject) => {
      this.#ending = { resolve, reject }
      if (this.#stream?.isAccepted) this.#flush(this.#stream)
      else void this.#connect()
    })
  }

  /** The segments stay. */
  close(): void {
    clearTimeout(this.#timer)
    const stream = this.#stream
    this.#stream = null
    if (!stream?.socket) return
    // The server drops what it has of the recording.
    stream.socket.onclose = null
    stream.socket.close(1000, 'over')
  }

  async #connect(): Promise<void> {
    this.close()
    const stream: Stream = {
      dictationId: randomId(),
      socket: null,
      isAccepted: false,
      sent: 0,
      arrived: 0,
      hasAskedForText: false,
      shortestText: this.textLength,
    }
    this.#stream = stream
    this.#expectAnswer(patienceToConnect)
    await ensureRealtimeAuthToken().catch(() => {})
    if (this.#stream !== stream) return
    // What was said to one server never goes to another.
    if (this.#server !== getRuntimeKey()) {
      this.close()
      return this.#fail(this.lostSentence)
    }
    try {
      const socket = openRuntimeSocket(getRuntimeUrls().websocket('/api/dictation/ws'))
      stream.socket = socket
      socket.onclose = () => this.#stream === stream && this.#reconnect()
      socket.onmessage = ({ data }) => {
        const answer = readAnswer(data)
        if (this.#stream === stream && answer) this.#take(answer, stream)
      }
    } catch {
      this.#reconnect()
    }
  }

  #expectAnswer(within: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      this.events.onTrouble(this.lostSentence)
      this.#reconnect()
    }, within)
  }

  #reconnect(): void {
    this.close()
    if (this.#failures > 0) this.events.onTrouble(this.lostSentence)
    const pause = Math.min(200 * 2 ** this.#failures, longestPause)
    this.#failures += 1
    this.#timer = setTimeout(() => void this.#connect(), pause)
  }

  #take(answer: DictationAnswer, stream: Stream): void {
    if (answer.type === 'ready') return this.#send(stream, { type: 'start', dictationId: stream.dictationId, format: speechFormat })
    if (answer.dictationId !== stream.dictationId) return
    switch (answer.type) {
      case 'ack':
        clearTimeout(this.#timer)
        if (stream.isAccepted) stream.arrived += chunksPerAck
        if (isAnswerDue(stream)) this.#expectAnswer(patience)
        if (stream.isAccepted) return
        this.#failures = 0
        stream.isAccepted = true
        this.events.onTrouble(null)
        this.events.onDownload(null)
        return this.#flush(stream)
      case 'partial': {
        if (answer.text.length < stream.shortestText) return
        stream.shortestText = 0
        this.textLength = answer.text.length
        return this.events.onText(answer.text)
      }
      case 'download':
        return this.events.onDownload(answer.percent)
      case 'trouble':
        return this.events.onTrouble(translateTrouble(answer) ?? answer.error)
      case 'finish_accepted':
        return this.#expectAnswer(answer.timeoutMs + 5_000)
      case 'final': {
        this.close()
        this.#ending?.resolve(answer.text)
        this.#ending = null
        return
      }
      case 'error': {
        this.close()
        const sentence = translateTrouble(answer) ?? answer.error
        if (this.#ending) return this.#fail(sentence)
        this.events.onTrouble(sentence)
        this.#timer = setTimeout(() => void this.#connect(), longestPause)
      }
    }
  }

  #flush(stream: Stream): void {
    const { dictationId } = stream
    if (!stream.isAccepted || this.#stream !== stream) return
    const wasAnswerDue = isAnswerDue(stream)
    const end = Math.min(this.segments.length, stream.sent + batch)
    for (; stream.sent < end; stream.sent += 1) {
      this.#send(stream, { type: 'chunk', dictationId, seq: stream.sent, audio: this.segments[stream.sent]! })
    }
    if (!wasAnswerDue && isAnswerDue(stream)) this.#expectAnswer(patience)
    if (end < this.segments.length) return void setTimeout(() => this.#flush(stream), 0)
    if (!this.#ending || stream.hasAskedForText) return
    stream.hasAskedForText = true
    this.#send(stream, { type: 'finish', dictationId, finalSeq: end - 1 })
    this.#expectAnswer(patience)
  }

  /** On a socket that has just closed it does nothing: the close itself is told, too. */
  #send({ socket }: Stream, request: DictationRequest): void {
    if (socket?.readyState === WebSocket.OPEN) socket.send(JSON.stringify(request))
  }

  #fail(sentence: string): void {
    this.#ending?.reject(new Error(sentence))
    this.#ending = null
  }
}

function isAnswerDue({ sent, arrived, hasAskedForText }: Stream): boolean {
  return hasAskedForText || sent - arrived >= chunksPerAck
}

function translateTrouble({ trouble }: { trouble?: SpeechTrouble }): string | undefined {
  return trouble && translateFailure(trouble.code, trouble)
}

function readAnswer(data: unknown): DictationAnswer | null {
  return dictationAnswer.safeParse(parseJson(String(data))).data ?? null
}
