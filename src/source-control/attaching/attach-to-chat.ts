/*
 * Attaches comments and check runs of an item to the chat on screen, for its next message to take
 * along. Both exports turn their input into drafts of text with a label, and `attach` puts these
 * into the store of context drafts, leaving out what is held there already. `findChat` picks the
 * target and is shared with the code that links whole items.
 */
import type { CiRun, RepositoryReference, TrackerComment } from '../../contract/trackers'
import { translateNow } from '../../i18n/translate-now'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { findMainComposer, isNowhere } from '../../sessions/drafts/content-place'
import { type ContextDraftTarget, useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { toast } from '../../ui/toast'
import { itemLabel } from '../items/item-looks'
import { writeCheck } from './write-check'

/** The chat on screen, whose next message takes along what is given to it. Tells the user when there is none. */
export function findChat(): ContextDraftTarget | null {
  // A target counts when it has a directory and its identity is somewhere. Callers get null after
  // the error toast, so they needn't report it again.
  const { identity, contextTarget } = findMainComposer()
  if (contextTarget.directory && !isNowhere(identity)) return contextTarget
  toast.error(translateNow('gitView.pr.toast.noActiveSession'), {
    description: translateNow('gitView.pr.toast.noActiveSessionDescription'),
  })
  return null
}

/**
 * `source`, `fileLabel` and `code` together decide whether two drafts are the same. A comment
 * whose thread has got a new reply has other `code`, so it can be attached again.
 */
type Draft = Pick<InlineCommentDraft, 'source' | 'fileLabel' | 'code' | 'language'>

/** What the next message takes along already isn't added once more. */
function attach(item: RepositoryReference, drafts: readonly Draft[], done: string): void {
  // Looked up once, so that all drafts of a call land in the same chat.
  const chat = findChat()
  if (!chat) return
  const { addDraft, getDrafts } = useContextDraftsStore.getState()
  for (const draft of drafts) {
    // Asked anew for each draft, so two equal ones within the same call also end up as one.
    const isHeld = getDrafts(chat).some(
      ({ source, fileLabel, code }) => source === draft.source && fileLabel === draft.fileLabel && code === draft.code,
    )
    if (!isHeld) addDraft(chat, { ...draft, startLine: 0, endLine: 0, text: '', provider: item.provider })
  }
  // The chat may lie below the page on which this was done.
  const isNew = chat.sessionKey === 'draft'
  // A draft has no entry among the sessions, so it gets a fixed name. For a session without a
  // known title the toast has no description.
  const name = isNew ? translateNow('chat.announcement.newSession') : useGlobalSessions.getState().entityById.get(chat.sessionKey)?.title
  toast.success(done, { description: name })
}

/**
 * The prefix is for pull requests on GitHub; a merge request on GitLab and any issue go by their
 * label alone.
 */
const labelOf = (item: RepositoryReference) =>
  item.kind === 'pull' && item.provider === 'github' ? `PR ${itemLabel(item)}` : itemLabel(item)

/** With the answers to it: often the last one says what is to be done. */
function writeConversation({ body, thread }: TrackerComment): string {
  // Says that replies are lacking, and stands between the comment and the replies that are there,
  // where the gap is.
  const missing = thread?.missingReplies ? [`(${thread.missingReplies} earlier replies are left out)`] : []
  const replies = (thread?.replies ?? []).map((reply) => `@${reply.author?.login ?? 'unknown'}:\n${reply.body}`)
  return [body, ...missing, ...replies].join('\n\n')
}

export function attachComments(item: RepositoryReference, comments: readonly TrackerComment[]): void {
  const drafts = comments.map((comment): Draft => {
    const { author, path, line } = comment
    const place = path && (line ? `${path}:${line}` : path)
    const fileLabel = `${labelOf(item)}${author ? ` @${author.login}` : ''}${place ? ` · ${place}` : ''}`
    return { source: 'pr-comment', fileLabel, code: writeConversation(comment), language: 'markdown' }
  })
  attach(item, drafts, translateNow('gitView.pr.toast.attached'))
}

/**
 * Doesn't filter: each run that is passed in gets attached, so the caller has to choose the failed
 * ones.
 */
export function attachFailedChecks(item: RepositoryReference, runs: readonly CiRun[]): void {
  const drafts = runs.map((run): Draft => {
    return { source: 'pr-check', fileLabel: `${labelOf(item)} · ${run.name}`, code: writeCheck(run), language: 'text' }
  })
  attach(item, drafts, translateNow('gitView.pr.toast.attached'))
}
