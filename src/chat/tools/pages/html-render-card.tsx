import { useMemo, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { downloadBlob } from '../../../lib/download-blob'
import type { ToolPart } from '../../../runtime/opencode/records'
import type { HtmlQuestionCardState } from '../../../runtime/opencode/tool-calls/html-question-card'
import { isVSCodeWebView } from '../../../runtime/platform'
import { Dialog, DialogContent, DialogTitle } from '../../../ui/dialogs/dialog'
import { Icon } from '../../../ui/icons/icon'
import { toast } from '../../../ui/toast'
import { CornerControls, SmallIconButton } from '../small-icon-button'
import { HtmlRenderFrame, type HtmlRenderFrameProps } from './html-render-frame'
import { submitHtmlRenderAnswer } from './page-answer'
import { buildStandaloneDocument } from './page-document'
import { usePageHeight } from './page-heights'
import { useInlinedHtmlRenderImages } from './page-images'
import type { HtmlRenderSubmission } from './page-messages'
import { useHtmlRenderThemeSpec } from './page-theme'

const statusTexts = {
  waiting: 'chat.htmlRender.waiting',
  unanswered: 'chat.htmlRender.unanswered',
  'answered-in-chat': 'chat.htmlRender.answeredInChat',
} as const

export function HtmlRenderCard({ part, html, title, ask }: HtmlQuestionCardState & { part: ToolPart }) {
  const { t } = useI18n()
  const theme = useHtmlRenderThemeSpec()
  const page = useInlinedHtmlRenderImages(part, html)
  const [height, onContentHeight] = usePageHeight(part.id)
  const [isLarge, setLarge] = useState(false)
  // Known here before the agent's call says so.
  const [ownAnswer, setOwnAnswer] = useState<HtmlRenderSubmission | null>(null)
  const answered = ask.kind === 'answered' ? ask : ownAnswer
  const waiting = !answered && ask.kind === 'waiting'
  const answer = answered?.data ?? null
  const answerState = useMemo(() => ({ waiting, answer }), [waiting, answer])

  async function onSubmit(submission: HtmlRenderSubmission): Promise<void> {
    try {
      await submitHtmlRenderAnswer({ sessionId: part.sessionID, callId: part.callID, ...submission })
      setOwnAnswer(submission)
    } catch (error) {
      toast.error(t('chat.htmlRender.answerFailed'), { description: (error as Error).message })
      throw error
    }
  }

  function download(): void {
    const name = title.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '-').slice(0, 80).replace(/^-|-$/g, '') || 'page'
    try {
      downloadBlob(new Blob([buildStandaloneDocument(page ?? html, theme)], { type: 'text/html' }), `${name}.html`)
    } catch {
      toast.error(t('chat.htmlRender.downloadFailed'))
    }
  }

  const ofAsk = ask.kind !== 'show' && ask.kind !== 'answered' && t(statusTexts[ask.kind])
  const status = answered ? t('chat.htmlRender.answered', { summary: answered.summary }) : ofAsk
  return (
    <div data-follow-hold className="-mx-2 my-2 text-ui">
      <div data-html-render={part.id} className="group/corner relative box-content overflow-hidden rounded-lg border" style={{ height }}>
        {page !== null && <HtmlRenderFrame html={page} className="size-full" {...{ title, answerState, onSubmit, onContentHeight }} />}
        <CornerControls>
          <SmallIconButton icon="fullscreen" label={t('chat.htmlRender.fullscreen')} onPress={() => setLarge(true)} />
          {!isVSCodeWebView() && <SmallIconButton icon="download" label={t('chat.htmlRender.download')} onPress={download} />}
        </CornerControls>
      </div>
      {status && (
        <p
          role="status"
          data-html-render-status={ask.kind}
          title={status}
          className="flex h-7 items-center gap-2 px-2 text-muted-foreground"
        >
          {waiting && <span className="mx-1 size-1.5 shrink-0 animate-pulse rounded-full bg-info" />}
          {answered && <Icon name="check" className="size-3.5 text-success" />}
          <bdi className="truncate">{status}</bdi>
        </p>
      )}
      <Dialog open={isLarge} onOpenChange={setLarge}>
        <DialogContent className="max-w-6xl gap-0 overflow-hidden p-0">
          <DialogTitle className="shrink-0 truncate border-b py-4 ps-4! pe-12"><bdi>{title}</bdi></DialogTitle>
          <HtmlRenderFullscreenBody html={page ?? html} initialHeight={height} {...{ title, answerState, onSubmit }} />
        </DialogContent>
      </Dialog>
    </div>
  )
}

/** As tall as the page, up to what the window has. */
function HtmlRenderFullscreenBody({ initialHeight, ...frame }: HtmlRenderFrameProps & { initialHeight: number }) {
  const [height, setHeight] = useState(initialHeight)
  return (
    <HtmlRenderFrame
      {...frame}
      contained
      className="min-h-0 w-full"
      style={{ height }}
      onContentHeight={(reported) => setHeight(Math.ceil(reported))}
    />
  )
}
