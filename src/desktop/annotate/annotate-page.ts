/*
 * Lets the user mark the page in a tab and adds the result to the message being written.
 * annotatePage fixes that message first, runs the marking script through letMark and sorts its
 * answer: null is nothing, a string is an unfinished marking, anything else is checked as marks.
 * Those become a picture and a description among the message's files and drafts. letMark starts
 * the script again when the page reloads under it.
 */
import type { Translate } from '../../i18n/translate'
import { createAttachmentRecords } from '../../sessions/attachments/attachment-records'
import { parentOfSide } from '../../sessions/btw-panel-store'
import { leavePanelForChatInput } from '../../sessions/chat-scope'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { type ContentPlace, findUsedComposer, isNowhere, isUsedComposer } from '../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { findSession } from '../../sync/session-family'
import { openSession } from '../../sync/toasts'
import { toast, type ToastOptions } from '../../ui/toast'
import { runScript, waitUntilSettled } from '../agent/page-waits'
import { writePageScript } from '../agent/page-scripts/run-in-page'
import { nameThere } from '../browser/dev-tunnels'
import { capturePage } from '../browser/page-view/capture-page'
import type { PageTab } from '../browser/page-view/page-tab'
import { drawMarks } from './draw-marks'
import { leaveMarking, markPage, type MarkingState, type MarkingTheme } from './mark-page'
import { describeMarks, pageMarks } from './page-marks'

/** In milliseconds. A page that is no longer marked still says what was. */
const longestAnswer = 500

/**
 * The message that the marking belongs to, and the text in which the page script wrote down its
 * state. The script gets that text back unchanged.
 */
export type LeftMarking = { place: ContentPlace; marked: string }

/**
 * Whatever is marked goes into the message that was being written when the marking began. Answers what was left without being added, by
 * which the marking goes on.
 */
export async function annotatePage(tab: PageTab, signal: AbortSignal, t: Translate, left?: LeftMarking): Promise<LeftMarking | undefined> {
  // Settled before anything is awaited, since the user may turn to another chat while marking. A
  // marking that goes on keeps its first message.
  const place = left?.place ?? findUsedComposer()
  if (isNowhere(place.identity)) return void toast.error(t('contextPanel.browser.annotate.noSession'))
  const theme = readTheme()
  const labels = {
    element: t('contextPanel.browser.annotate.tool.element'),
    region: t('contextPanel.browser.annotate.tool.region'),
    draw: t('contextPanel.browser.annotate.tool.draw'),
    moveUp: t('sessions.sidebar.project.actions.moveUp'),
    moveDown: t('sessions.sidebar.project.actions.moveDown'),
    placeholder: t('contextPanel.browser.annotate.commentPlaceholder'),
    submit: t('contextPanel.browser.annotate.submit'),
  }
  // Stopping is a request to the script in the page, which then leaves and answers with what was
  // there. The view may be unable to run it by now, so errors are dropped.
  signal.addEventListener('abort', () => void tab.view.executeJavaScript(leaveMarking, false).catch(() => {}), { once: true })
  let answer: unknown
  // While this is set, createWorkInPage refuses the agent's actions in this tab. The finally below
  // has to reset it, or the agent would stay locked out.
  tab.isBeingMarked = true
  try {
    tab.view.focus()
    answer = await letMark(tab, signal, left?.marked ?? '', (state) => writePageScript(markPage, { theme, labels, ...state }))
  } catch (error) {
    // Going on to another page ends the marking, too.
    if (!signal.aborted && !tab.isClosed && !tab.state.getState().isLoading) toast.failure(t('contextPanel.browser.annotate.failed'), error)
    return undefined
  } finally {
    tab.isBeingMarked = false
  }
  if (answer === null) return undefined
  if (typeof answer === 'string') return { place, marked: answer }
  // The page could have shaped this answer, so the schema decides. On a mismatch safeParse leaves
  // data undefined instead of throwing.
  const read = pageMarks.safeParse(answer).data
  if (!read) return void toast.error(t('contextPanel.browser.annotate.failed'))
  const marks = { ...read, pageUrl: nameThere(read.pageUrl) }
  // The script removes its layer before it answers, so the capture shows the page without the
  // form, and drawMarks adds the marks afterwards.
  const capture = await capturePage(tab.view)
  const picture = capture && (await drawMarks(capture, marks, theme.primary))
  // A picture that can't be drawn or stored does not cost the user their words: files stays
  // undefined, and the description is written as one without a picture.
  const files = picture ? await createAttachmentRecords(picture).catch(() => undefined) : undefined
  if (files) useComposerInputStore.getState().addAttachedFiles(place.identity, files)
  const description = describeMarks(marks, { intro: t('contextPanel.browser.annotate.intro'), hasPicture: files !== undefined })
  useContextDraftsStore.getState().addDraft(place.contextTarget, {
    source: 'preview-annotation',
    fileLabel: marks.pageUrl || 'browser',
    startLine: 1,
    endLine: 1,
    code: description,
    language: 'markdown',
    text: '',
    picture: files?.[0]?.filename,
  })
  // Asked only now, because capturing took time. If the message is still in use, the panel gives
  // way to its input; otherwise the toast tells where the marks went.
  const isAtHand = isUsedComposer(place)
  toast.success(t('contextPanel.browser.annotate.attached'), isAtHand ? undefined : wayTo(place, t))
  if (isAtHand) leavePanelForChatInput(place.contextTarget.directory, place.identity)
  return undefined
}

/** For a message that the user has turned away from meanwhile. */
function wayTo({ identity: { runtimeKey, directory, sessionId } }: ContentPlace, t: Translate): ToastOptions {
  const session = sessionId ? findSession(sessionId) : undefined
  if (!session) return { description: t('sessions.sidebar.header.actions.newSession') }
  const open = () => openSession(parentOfSide(session) ?? session.id, directory, runtimeKey)
  return { description: session.title, action: { label: t('chat.toast.openSession'), onClick: open } }
}

/** The agent may be changing the page meanwhile, which then loads again: the marking goes on in it. */
async function letMark(tab: PageTab, signal: AbortSignal, marked: string, writeScript: (state: MarkingState) => string): Promise<unknown> {
  const { view, state } = tab
  const { url } = state.getState()
  // Kept apart from signal: after an abort the page still has 500 milliseconds to hand over what
  // was marked, and only then does the waiting end.
  const unanswered = new AbortController()
  signal.addEventListener('abort', () => setTimeout(() => unanswered.abort(), longestAnswer), { once: true })
  // The text is passed in the first round only. Null in later rounds makes the script take up what
  // it has kept in the page's session storage.
  for (let left: string | null = marked; ; left = null) {
    // A marking that begins takes the focus. After a reload it does so only if the focus is still
    // in the view, so nobody who writes elsewhere is interrupted.
    const isFocused = left !== null || view.contains(document.activeElement)
    // A view laid out 1000 wide but shown 500 wide, at zoom 100, gives 0.5. markPage then enlarges
    // its form by 1 / 0.5 = 2 to keep it readable.
    const scale = (view.getBoundingClientRect().width / view.offsetWidth) * (state.getState().zoom / 100)
    const stop = new AbortController()
    let isLeft = false
    // Tells a script that broke off with its page from one that failed by itself; only the first
    // is started again. The listener lasts for one round.
    view.addEventListener('did-navigate', () => (isLeft = true), { signal: stop.signal })
    try {
      return await runScript(tab, writeScript({ isFocused, scale, left }), unanswered.signal, Infinity)
    } catch (error) {
      if (!isLeft || signal.aborted || tab.isClosed) throw error
      await waitUntilSettled(tab, signal)
      // Only a reload of the same address goes on. On another page, or one that failed to load,
      // the marking ends without a result.
      if (signal.aborted || state.getState().url !== url || state.getState().failure) return null
    } finally {
      stop.abort()
    }
  }
}

/** The colours of the application, for a page that knows none of its variables. */
function readTheme(): MarkingTheme {
  const style = getComputedStyle(document.documentElement)
  // A variable that is not defined reads as an empty string and so takes the fallback.
  const read = (name: string, otherwise: string) => style.getPropertyValue(name).trim() || otherwise
  return {
    colorScheme: style.colorScheme.includes('dark') ? 'dark' : 'light',
    primary: read('--primary-base', '#cf901f'),
    onPrimary: read('--primary-foreground', '#000'),
    surface: read('--surface-elevated', '#fff'),
    border: read('--interactive-border', '#ccc'),
    text: read('--surface-foreground', '#222'),
    mutedText: read('--surface-muted-foreground', '#666'),
  }
}
