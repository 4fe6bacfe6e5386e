/*
 * Shows a page of the agent within the chat, with buttons to enlarge or download it and a line on
 * how its question stands. The page's html first goes through the image hook, and its result feeds
 * the frame, the dialog and the download. The frame reports its content height, which sets the
 * height of the box. What the user submits in the page goes to usePageAnswer, whose state flows
 * back into the frame and the status line.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { saveFile } from '../../../runtime/files/save-file'
import type { ToolPart } from '../../../runtime/opencode/records'
import type { HtmlQuestionCardState } from '../../../runtime/opencode/tool-calls/html-question-card'
import { isVSCodeWebView } from '../../../runtime/platform'
import { Icon } from '../../../ui/icons/icon'
import { toast } from '../../../ui/toast'
import { useOpenChatDialog } from '../dialog/chat-dialog'
import { CornerControls, SmallIconButton } from '../../../ui/small-icon-button'
import { HtmlRenderFrame } from './html-render-frame'
import { buildStandaloneDocument } from './page-document'
import { usePageHeight } from './page-heights'
import { useInlinedHtmlRenderImages } from './page-images'
import { useHtmlRenderThemeSpec } from './page-theme'
import { usePageAnswer } from './use-page-answer'

/**
 * The large view is imported only when the dialog asks for it.
 */
const loadLargePage = () => import('./large-page').then((module) => module.LargePage)

/**
 * The kinds show and answered have no entry, so they must be ruled out before the lookup in ofAsk.
 */
const statusTexts = {
  waiting: 'chat.htmlRender.waiting',
  unanswered: 'chat.htmlRender.unanswered',
  'answered-in-chat': 'chat.htmlRender.answeredInChat',
} as const

export function HtmlRenderCard({ part, html, title, ask }: HtmlQuestionCardState & { part: ToolPart }) {
  const { t } = useI18n()
  const theme = useHtmlRenderThemeSpec()
  // While this is null no frame is drawn. Starting with the raw html would load the page twice,
  // since the frame loads anew for another html. The dialog and the download don't wait and fall
  // back to the raw html.
  const page = useInlinedHtmlRenderImages(part, html)
  const [height, onContentHeight] = usePageHeight(part.id)
  const openDialog = useOpenChatDialog()
  const { answered, answerState, onSubmit } = usePageAnswer(part, ask)

  async function download(): Promise<void> {
    // "Q3: Plan & Costs!" becomes q3-plan-costs. Letters and digits of any script stay. The dashes
    // are trimmed after the cut to 80, because the cut itself may end on one. A title of signs
    // alone leaves nothing and becomes page.
    const name =
      title
        .toLowerCase()
        .replace(/[^\p{L}\p{N}]+/gu, '-')
        .slice(0, 80)
        .replace(/^-|-$/g, '') || 'page'
    // The button doesn't wait for the promise, so a failure has to be caught and shown here.
    // Building the document is covered as well.
    try {
      await saveFile(new Blob([buildStandaloneDocument(page ?? html, theme)], { type: 'text/html' }), `${name}.html`)
    } catch (error) {
      toast.failure(t('chat.htmlRender.downloadFailed'), error)
    }
  }

  const ofAsk = ask.kind !== 'show' && ask.kind !== 'answered' && t(statusTexts[ask.kind])
  // An answer wins over the state of the question. For a page that asks nothing both are false,
  // and the status line is left out.
  const status = answered ? t('chat.htmlRender.answered', { summary: answered.summary }) : ofAsk
  return (
    <div data-follow-hold className="-mx-2 my-2 text-ui">
      <div data-html-render={part.id} className="group/corner relative box-content overflow-hidden rounded-lg border" style={{ height }}>
        {page !== null && <HtmlRenderFrame html={page} className="size-full" {...{ title, answerState, onSubmit, onContentHeight }} />}
        <CornerControls>
          <SmallIconButton
            icon="fullscreen"
            label={t('chat.htmlRender.fullscreen')}
            onPress={() => openDialog(loadLargePage, { part, html: page ?? html, title })}
          />
          {!isVSCodeWebView() && <SmallIconButton icon="download" label={t('chat.htmlRender.download')} onPress={() => void download()} />}
        </CornerControls>
      </div>
      {status && (
        <p
          role="status"
          data-html-render-status={ask.kind}
          title={status}
          className="flex h-7 items-center gap-2 px-2 text-muted-foreground"
        >
          {answerState.waiting && <span className="mx-1 size-1.5 shrink-0 animate-pulse rounded-full bg-info" />}
          {answered && <Icon name="check" className="size-3.5 text-success" />}
          <bdi className="truncate">{status}</bdi>
        </p>
      )}
    </div>
  )
}
