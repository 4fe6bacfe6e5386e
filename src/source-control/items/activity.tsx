/*
 * Lays out what was said about an item as one list, with the commits of a pull request in between.
 * Activity merges comments and commits through mergeTimeline and hands each entry to Commits or
 * Comment, depending on its kind. Nothing is read from the host here: the detail comes from the
 * caller, and what the user does goes out through `onAttach` and `actions`. `onAttach` gets either
 * one comment or all the open ones.
 */
import type { TrackerComment, TrackerDetail } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import type { ItemActions } from '../actions/use-host-actions'
import { HostText } from './host-text'
import { Avatar, ItemTime, Person } from './item-parts'
import { pullFileLinks, type PullLinksProps } from './pull-links'
import { ReviewThread } from './review-thread'
import { mergeTimeline, type TimelineEntry } from './timeline'

/**
 * Without `onAttach` both kinds of attach buttons are gone. Without `pull` the places in files are
 * plain text.
 */
type ActivityProps = {
  detail: TrackerDetail
  actions: ItemActions | null
  /** Gives comments to the agent. */
  onAttach?: (comments: readonly TrackerComment[]) => void
  /** A pull request whose changes can be shown. */
  pull?: PullLinksProps
}

/** What was said about an item, and in a pull request what was done meanwhile. */
export function Activity({ detail, actions, onAttach, pull: shown }: ActivityProps) {
  const { t } = useI18n()
  // `comments` may hold fewer than `commentTotal` says. With 50 of 80, the heading tells that 50
  // are shown, and adding all hands over open ones among those 50 only.
  const { comments, commentTotal, pull, reference } = detail
  // An item without a pull gives no commits, so its list holds comments alone. The notice for an
  // empty list goes by the merged entries: a pull request with commits but no comments doesn't
  // show it.
  const entries = mergeTimeline(comments, pull?.commits ?? [])
  // This `pull` is the one in the detail. The prop of the same name is called `shown` here, as it
  // may be missing for a pull request too.
  const title = t(`references.picker.preview.${pull ? 'activity' : 'comments'}`)
  // What is settled needs no more work.
  const open = comments.filter(({ body, thread }) => body.trim() && !thread?.resolved)
  // The button for all needs two open comments, as a single one has its own button. Of three
  // comments with one resolved and one blank, one is open, and the button stays away.
  return (
    <section aria-label={title} className="flex flex-col gap-3">
      <div className="flex flex-wrap items-center gap-2">
        <h3 className="flex items-baseline gap-2 font-medium">
          {title}
          {commentTotal > comments.length && (
            <span className="text-meta font-normal text-muted-foreground">
              {t('references.picker.preview.commentsLatest', { shown: comments.length, total: commentTotal })}
            </span>
          )}
        </h3>
        {onAttach && open.length > 1 && (
          <Button variant="outline" size="xs" className="mv-touch-target ms-auto" onClick={() => onAttach(open)}>
            {t('gitView.pr.comments.addAll')}
          </Button>
        )}
      </div>
      {entries.length === 0 && <p className="text-muted-foreground">{t('references.picker.preview.commentsEmpty')}</p>}
      <ol className="flex flex-col gap-4">
        {entries.map((entry) => (
          <li key={entry.key}>
            {entry.kind === 'commits' ? (
              <Commits commits={entry.commits} />
            ) : (
              <Comment comment={entry.comment} {...{ actions, onAttach }} pull={shown} number={reference.number} />
            )}
          </li>
        ))}
      </ol>
    </section>
  )
}

/**
 * The author's account is preferred, and a bare name stands in as its login. With neither, the
 * hash takes over `ms-auto`, so that hash and time still stand at the end of the row.
 */
function Commits({ commits }: { commits: Extract<TimelineEntry, { kind: 'commits' }>['commits'] }) {
  return (
    <ul className="flex flex-col gap-1 text-muted-foreground">
      {commits.map(({ sha, headline, url, committedAt, author, authorName }) => (
        <li key={sha} className="flex items-center gap-2">
          <Icon name="git-commit" className="mx-0.5 size-4" />
          <button
            type="button"
            dir="auto"
            title={headline}
            className="min-w-0 truncate text-start hover:text-foreground hover:underline pointer-coarse:min-h-touch"
            onClick={() => void openExternalLink(url)}
          >
            {headline}
          </button>
          {(author || authorName) && (
            <span className="ms-auto flex max-w-32 min-w-8 shrink text-meta">
              <Person person={author ?? { login: authorName! }} />
            </span>
          )}
          <code className={`shrink-0 text-meta ${author || authorName ? '' : 'ms-auto'}`}>{sha.slice(0, 7)}</code>
          <span className="shrink-0 text-meta">
            <ItemTime time={committedAt} />
          </span>
        </li>
      ))}
    </ul>
  )
}

/**
 * `number` is that of the whole item, not of the comment. ReviewThread needs it along with the
 * thread.
 */
type CommentProps = Omit<ActivityProps, 'detail'> & { comment: TrackerComment; number: number }

/**
 * A comment with a thread leaves its text to ReviewThread. Any other shows its body here, and one
 * with an empty body, such as a bare approval, is only a header.
 */
function Comment({ comment, number, actions, onAttach, pull }: CommentProps) {
  const { t } = useI18n()
  // Only the first registered entry is used. As long as there is none, the place is shown without
  // a link.
  const [link] = pullFileLinks.useEntries()
  const { author, body, createdAt, path, line, review, thread } = comment
  const place = path && (line ? `${path}:${line}` : path)
  // "commented" is no verdict and gets no label. Of the others, "approved" has the colour of
  // success and the rest that of a warning.
  const verdict = review && review !== 'commented' ? t(`references.picker.review.${review}`) : null
  return (
    <article className="flex gap-2.5">
      <Avatar person={author} className="mt-0.5 size-5" />
      <div className="flex min-w-0 flex-1 flex-col gap-1.5">
        <header className="flex min-h-6 flex-wrap items-center gap-x-2 text-muted-foreground">
          <bdi className="font-medium text-foreground">{author?.login ?? '—'}</bdi>
          {verdict && <span className={review === 'approved' ? 'text-success' : 'text-warning'}>{verdict}</span>}
          <span className="text-meta">
            <ItemTime time={createdAt} />
          </span>
          {onAttach && body && (
            <IconButton
              icon="attachment-2"
              label={t('gitView.pr.actions.sendToAgent')}
              className="mv-touch-target ms-auto size-6"
              iconClassName="size-3.5"
              onClick={() => onAttach([comment])}
            />
          )}
        </header>
        {place && (
          <p dir="ltr" title={place} className="truncate text-start font-mono text-meta text-muted-foreground">
            {path && pull && link ? (
              <link.part {...pull} path={path}>
                {place}
              </link.part>
            ) : (
              place
            )}
          </p>
        )}
        {thread ? <ReviewThread {...{ comment, thread, number, actions }} /> : body && <HostText text={body} />}
      </div>
    </article>
  )
}
