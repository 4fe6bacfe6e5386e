import { type CSSProperties, useEffect, useEffectEvent, useRef, useState } from 'react'
import { pageHostPath } from '../../../contract/agent-tools'
import { useI18n } from '../../../i18n/i18n-provider'
import { isRecord } from '../../../lib/is-record'
import { openWebLink } from '../../../markdown/links/open-web-link'
import { explainFailure } from '../../../sessions/describe-failure'
import { Button } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { openExternalLink } from '../../../ui/external-link'
import { guardFocus, type PageActivity } from './focus-guard'
import { followTabEntry } from './tab-entry'
import { buildHtmlRenderDocument, buildThemeStyleText, type HtmlRenderAnswerState, notWaiting } from './page-document'
import { type HtmlRenderMessage, type HtmlRenderSubmission, parseHtmlRenderMessage, pressShortcut } from './page-messages'
import { useHtmlRenderThemeSpec } from './page-theme'

export type HtmlRenderFrameProps = {
  html: string
  title: string
  className?: string
  style?: CSSProperties
  /** In a dialog of its own. */
  contained?: boolean
  answerState?: HtmlRenderAnswerState
  onSubmit?(submission: HtmlRenderSubmission): Promise<void>
  onContentHeight?(height: number): void
  /** Of a page in a dialog. */
  onEscape?(): void
}

/** A page of the agent, for as long as it leaves the keyboard to the user. */
export function HtmlRenderFrame(props: HtmlRenderFrameProps) {
  const { t } = useI18n()
  const [isStopped, setStopped] = useState(false)
  if (!isStopped) return <SandboxedPage {...props} onAbuse={() => setStopped(true)} />
  return (
    <div role="status" className={mergeClassNames('flex items-center justify-center gap-3 px-4', props.className)} style={props.style}>
      <span className="text-muted-foreground">{t('chat.htmlRender.stopped')}</span>
      <Button variant="outline" size="sm" onClick={() => setStopped(false)}>
        {t('chat.htmlRender.restart')}
      </Button>
    </div>
  )
}

/**
 * The page in its sandbox. It stands in a host (public/page-host.html), which keeps it off the network and passes
 * messages on. Themes and answers reach it as messages: only another `html` loads it anew.
 */
function SandboxedPage(props: HtmlRenderFrameProps & { onAbuse(): void }) {
  const { html, title, className, style, contained, answerState = notWaiting, onSubmit, onContentHeight } = props
  const frame = useRef<HTMLIFrameElement>(null)
  const theme = useHtmlRenderThemeSpec()
  // Counted, because a frame that is moved in the document starts again.
  const [hostStarts, setHostStarts] = useState(0)
  const [pageLoads, setPageLoads] = useState(0)
  const post = useEffectEvent((message: object) => frame.current?.contentWindow?.postMessage(message, '*'))

  const showPage = useEffectEvent((page: string) => {
    post({ type: 'mv-show-page', title, document: buildHtmlRenderDocument(page, theme, { contained, answerState }) })
  })
  useEffect(() => {
    if (hostStarts > 0) showPage(html)
  }, [hostStarts, html])

  useEffect(() => {
    if (pageLoads === 0) return
    post({ type: 'mv-theme', ...theme, styleText: buildThemeStyleText(theme) })
    post({ type: 'mv-answer-state', ...answerState })
  }, [pageLoads, theme, answerState])

  /** Answers why it was refused. */
  async function submit(submission: HtmlRenderSubmission, isByUser: boolean): Promise<string | undefined> {
    if (!onSubmit || !answerState.waiting) return 'This page is not waiting for an answer'
    if (!isByUser) return 'morvalen.submit works only from a click'
    if (!submission.summary) return 'summary is required: the choice in a few words'
    return onSubmit(submission).then(
      () => undefined,
      (error: unknown) => explainFailure(error),
    )
  }

  function openLink(url: string): void {
    // What opens beside the chat would lie below the dialog.
    if (contained) void openExternalLink(url)
    else openWebLink(url)
  }

  const obey = useEffectEvent((message: HtmlRenderMessage, isByUser: boolean) => {
    if (message.kind === 'size') onContentHeight?.(message.height)
    else if (message.kind === 'open-link' && isByUser) openLink(message.url)
    else if (message.kind === 'key' && isByUser) pressShortcut(message.chord)
    else if (message.kind === 'submit') {
      void submit(message.submission, isByUser).then((error) => post({ type: 'mv-submit-reply', id: message.id, error }))
    }
  })
  const onAbuse = useEffectEvent(props.onAbuse)
  const onEscape = useEffectEvent(() => props.onEscape?.())

  useEffect(() => {
    const element = frame.current!
    // The host answers in the order in which it was asked.
    const askers: ((activity: PageActivity) => void)[] = []
    const askActivity = () =>
      new Promise<PageActivity>((resolve) => {
        askers.push(resolve)
        post({ type: 'mv-ask-activity' })
      })
    const guard = guardFocus(element, { askActivity, onAbuse: () => onAbuse() })
    const stopped = new AbortController()
    const isThereByTab = followTabEntry(element, stopped.signal)

    /**
     * A page must not close what it stands in by itself: a click that is meant for it would go to what lies below. So it only gives
     * the focus back, and the key has to come up out here.
     */
    function listenForEscape(): void {
      const dialog = element.closest<HTMLElement>('[role="dialog"]')
      if (!dialog || document.activeElement !== element) return
      dialog.focus({ preventScroll: true })
      const end = ({ key, isTrusted }: KeyboardEvent) => isTrusted && key === 'Escape' && onEscape()
      window.addEventListener('keyup', end, { once: true, signal: stopped.signal })
    }

    async function hear({ source, data }: MessageEvent<unknown>): Promise<void> {
      if (!source || source !== element.contentWindow || !isRecord(data)) return
      if (data.type === 'mv-host-ready') {
        for (const answer of askers.splice(0)) answer({ isActive: false, isHovered: false })
        return setHostStarts((count) => count + 1)
      }
      if (data.type === 'mv-page-loaded') return setPageLoads((count) => count + 1)
      // The host tells whether the user has just acted in this very page. Our own window also counts typing in the composer.
      const isActive = data.isByUser === true
      if (data.type === 'mv-activity') return askers.shift()?.({ isActive, isHovered: data.isHovered === true })
      const message = parseHtmlRenderMessage(data.message)
      if (message?.kind === 'escape') return listenForEscape()
      const isByUser = isActive || (data.isActive === true && isThereByTab())
      if (message) obey(message, isByUser && (await guard.isTrusted()))
    }
    const listener = (event: MessageEvent<unknown>) => void hear(event)
    window.addEventListener('message', listener)
    return () => {
      window.removeEventListener('message', listener)
      stopped.abort()
      guard.stop()
    }
  }, [])

  return (
    <iframe
      ref={frame}
      title={title}
      src={pageHostPath}
      sandbox="allow-scripts allow-forms"
      className={className}
      style={{ ...style, colorScheme: theme.appearance }}
    />
  )
}
