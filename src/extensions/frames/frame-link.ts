import { guardFocus, type PageActivity } from '../../chat/tools/pages/focus-guard'
import { followTabEntry } from '../../chat/tools/pages/tab-entry'
import { isRecord } from '../../lib/is-record'
import {
  explainSilence,
  extensionChannel,
  extensionProtocol,
  type FrameNote,
  type FrameRequest,
  type HostMessage,
  readFrameMessage,
} from './frame-messages'

/**
 * Why a page was ended: it is busy without an end, says more than anybody could hear, or takes the keyboard. "dragged": browsers keep the
 * pages of all extensions in one process, so one that hangs stops the others, too. They can start again at once. "unloaded": its files
 * did not come.
 */
export type FrameFault = 'hangs' | 'dragged' | 'floods' | 'takes-keys' | 'unloaded'

/** A page comes by its address, and may go to others of its folder; or its whole text is here. */
export type PageSource = { address: string; files: string } | { text: string }

type LinkOptions = {
  title: string
  source: Promise<PageSource>
  /** The page is about to be shown. */
  onStart(): void
  onLoad(): void
  /** The page leaves room for others: it has answered after it was loaded, or could be ended before. */
  onAlive(): void
  /** `isByUser`: the user has just clicked or pressed a key in the page, and meant it. */
  onRequest(request: FrameRequest, isByUser: boolean): void
  onNote(note: FrameNote): void
  onFault(fault: FrameFault): void
}

export type FrameLink = {
  post(message: HostMessage): void
  /** The application itself hands the keyboard to it. */
  focus(): void
  /** Another page in its place. */
  show(source: PageSource): void
  /** Whether somebody has gone into it, as one has to for typing. */
  wasEntered(): Promise<boolean>
  stop(): void
}

const lookEvery = 2_000
/** This many questions to the frame may stay without an answer. A machine that slept has asked nothing meanwhile. */
const mostMissed = 5
/** Messages past the host page that a page could send us. None is ever read. */
const mostStray = 200
/** Mistakes that are told in the console, each once. */
const mostExplained = 20

type Watched = {
  missed: number
  /** When it was loaded, or the user did something in it. */ busySince: number
  fail(fault: FrameFault): void
}

const watched = new Set<Watched>()

/** Only without all of its pages the process ends. Which of them is to blame nobody can tell: the one that something happened in last. */
function endSilentPages(): void {
  const silent = [...watched].filter(({ missed }) => missed > 1).sort((one, other) => other.busySince - one.busySince)
  for (const [index, page] of silent.entries()) page.fail(index === 0 ? 'hangs' : 'dragged')
}

/** The way to the page of an extension. It leads through public/extension-host.html. */
export function linkFrame(element: HTMLIFrameElement, options: LinkOptions): FrameLink {
  const stopped = new AbortController()
  const askers: ((activity: PageActivity) => void)[] = []
  let stray = 0
  let isHostReady = false
  const tellHost = (message: object) => element.contentWindow?.postMessage(message, '*')
  const askActivity = () =>
    new Promise<PageActivity>((resolve) => {
      askers.push(resolve)
      tellHost({ type: 'mv-ask-activity' })
    })

  function fail(fault: FrameFault): void {
    if (stopped.signal.aborted) return
    stop()
    options.onFault(fault)
  }

  const own: Watched = { missed: 0, busySince: Date.now(), fail }
  watched.add(own)
  const guard = guardFocus(element, { askActivity, onAbuse: () => fail('takes-keys') })
  const watch = setInterval(() => {
    own.missed += 1
    // A page that was begun before the process that hung was gone never loads. Nor does one while the server is away.
    if (!isHostReady) return void (own.missed > mostMissed && fail('dragged'))
    if (own.missed > mostMissed) return endSilentPages()
    void askActivity().then(() => void (own.missed = 0))
    stray = Math.max(0, stray - mostStray / 10)
  }, lookEvery)

  const isThereByTab = followTabEntry(element, stopped.signal)
  // A page that hangs right after a click never tells of it.
  window.addEventListener(
    'blur',
    () =>
      setTimeout(() => {
        if (document.activeElement === element) own.busySince = Date.now()
      }),
    { signal: stopped.signal },
  )

  const explained = new Set<string>()
  /** Whoever writes an extension would otherwise wait for an answer and never learn why none comes. */
  function explain(message: unknown): void {
    const silence = explained.size < mostExplained ? explainSilence(message) : null
    if (!silence) return
    const key = `${silence.type} ${silence.mistake}`
    if (explained.has(key)) return
    explained.add(key)
    console.warn(`[guests] "${options.title}" said "${silence.type.slice(0, 100)}" in a form that is not heard. ${silence.mistake}`)
  }

  async function hear(message: unknown, isByUser: boolean): Promise<void> {
    const said = readFrameMessage(message)
    if (!said) return explain(message)
    if ('note' in said) return options.onNote(said.note)
    const isMeant = isByUser && (await guard.isTrusted())
    if (!stopped.signal.aborted) options.onRequest(said.request, isMeant)
  }

  window.addEventListener(
    'message',
    (event: MessageEvent<unknown>) => {
      const { source } = event
      if (!source || source !== element.contentWindow) {
        if (isInside(source, element) && ++stray > mostStray) fail('floods')
        return
      }
      const { data } = event
      if (!isRecord(data)) return
      own.missed = 0
      // Others may still count as just used while somebody is in this one, or in none.
      if (data.isByUser === true && document.activeElement === element) own.busySince = Date.now()
      if (data.type === 'mv-said') void hear(data.message, data.isByUser === true || (data.isActive === true && isThereByTab()))
      else if (data.type === 'mv-activity') askers.shift()?.({ isActive: data.isByUser === true, isHovered: data.isHovered === true })
      else if (data.type === 'mv-page-loaded') {
        options.onLoad()
        void askActivity().then(options.onAlive)
      } else if (data.type === 'mv-too-much') fail('floods')
      else if (data.type === 'mv-host-ready') {
        isHostReady = true
        for (const answer of askers.splice(0)) answer({ isActive: false, isHovered: false })
        void options.source.then(
          (source) => {
            if (stopped.signal.aborted) return
            options.onStart()
            show(source)
          },
          () => {},
        )
      }
    },
    { signal: stopped.signal },
  )

  function show(source: PageSource): void {
    tellHost({ type: 'mv-show-extension', title: options.title, ...source })
  }

  function stop(): void {
    stopped.abort()
    watched.delete(own)
    clearInterval(watch)
    guard.stop()
  }

  return {
    post: (message) => void tellHost({ type: 'mv-tell', message: { channel: extensionChannel, v: extensionProtocol, ...message } }),
    focus() {
      element.focus()
      tellHost({ type: 'mv-focus' })
    },
    show,
    wasEntered: guard.wasEntered,
    stop() {
      if (!stopped.signal.aborted) options.onAlive()
      stop()
    },
  }
}

/** A page can also speak to the whole window, past the host. */
function isInside(source: MessageEventSource | null, element: HTMLIFrameElement): boolean {
  let frame = source instanceof MessagePort || source === null || !('parent' in source) ? null : source
  for (let depth = 0; frame && frame !== window && depth < 10; depth++) {
    if (frame === element.contentWindow) return true
    frame = frame.parent as Window
  }
  return false
}
