/*
 * Shows what a permission request asks for, and puts the same into words for an announcement. The
 * request is first summarized; the details are read with that summary, and the list of targets
 * needs both. `Details` then picks the view by the kind of the details: changes, a new file, a
 * command, a web request or anything else. Paths, patterns, commands and the agent's words pass
 * through `revealHiddenCharacters` on their way to the screen, so new text from a request should
 * do so too.
 */
import { memo, type ReactNode } from 'react'
import { useRoutingStore } from '../../../config/models/routing-store'
import { formatMeasured } from '../../../i18n/durations'
import { useI18n } from '../../../i18n/i18n-provider'
import type { Translate } from '../../../i18n/translate'
import { revealHiddenCharacters } from '../../../lib/hidden-characters'
import { formatPathForDisplay } from '../../../lib/paths'
import { CodeBlock } from '../../../markdown/code/code-block'
import type { PermissionRequest } from '../../../runtime/opencode/records'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { useSessionRecordSelector } from '../../../sync/sync-hooks'
import { StatusBadge } from '../../../ui/badges'
import { Icon } from '../../../ui/icons/icon'
import { Announcement } from '../request-frames'
import { PermissionDiffPreview, PermissionNewFilePreview } from './code-previews'
import { type Code, describeRequest, listTargets, type PermissionDetails, readPermissionDetails } from './permission-details'
import { actionOf, listUnseenAlways, type PermissionSummary, summarizePermission } from './permission-summary'

/**
 * The announcement and the body both go through here, so they name a request alike. Metadata may
 * be missing.
 */
function summaryOf(permission: PermissionRequest) {
  return summarizePermission(actionOf(permission), permission.resources, permission.metadata ?? {})
}

/** Nobody listens to more at once. */
const longestAnnouncement = 600

/** Whoever hears it can answer by keys at once, so it says what exactly is asked. */
export function PermissionAnnouncement({ permission }: { permission: PermissionRequest }) {
  const { t } = useI18n()
  const displayPath = useDisplayPath()
  const summary = summaryOf(permission)
  // The introduction marks these words as the agent's, as `AgentWords` does on the screen. Without
  // a message nothing is added.
  const message = permission.message && `${t('chat.permissionCard.agentSays')} ${permission.message}`
  // Revealed before it is measured and cut, since revealing can change the length.
  const request = revealHiddenCharacters(describeRequest({ ...permission, message }, summary, displayPath))
  // Exactly 600 characters still fit. From 601 on the listener is told of the cut before the text
  // begins, and so knows that more is on the screen.
  const isCut = request.length > longestAnnouncement
  return (
    <Announcement>
      {[
        t('chat.permissionCard.announcement', { summary: nameSummary(t, summary, displayPath) }),
        isCut && t('chat.permissionCard.announcementCut'),
        request.slice(0, longestAnnouncement),
      ]
        .filter(Boolean)
        .join(' ')}
    </Announcement>
  )
}

/**
 * The title's key decides which of the two values is used. What the summary lacks is passed as an
 * empty string.
 */
function nameSummary(t: Translate, { titleKey, tool = '', scope = '' }: PermissionSummary, displayPath: (path: string) => string): string {
  return t(titleKey, { tool, path: displayPath(scope) })
}

/**
 * A hook, as the home folder comes from a store: when it becomes known, the paths are drawn again.
 * The function it returns is a new one at each render, so it is no good as a dependency of an
 * effect.
 */
function useDisplayPath(): (path: string) => string {
  const home = useDirectoryStore((state) => state.homeDirectory)
  return (path) => revealHiddenCharacters(formatPathForDisplay(path, home))
}

/** A pattern may be a path, or else a command that must stay as it is. */
export function useDisplayPattern(): (pattern: string) => string {
  const home = useDirectoryStore((state) => state.homeDirectory)
  const displayPath = useDisplayPath()
  return (pattern) => (home && pattern.startsWith(`${home}/`) ? displayPath(pattern) : revealHiddenCharacters(pattern))
}

/** What is asked. Nothing in it is cut or hidden behind a scroll bar of its own. */
export const PermissionRequestBody = memo(function PermissionRequestBody({ permission }: { permission: PermissionRequest }) {
  const { t } = useI18n()
  const displayPath = useDisplayPath()
  // Selects the hold of this request alone, so that holds of others don't draw this body again.
  // Undefined when it isn't held.
  const hold = useRoutingStore(({ held }) => held[permission.id])
  const summary = summaryOf(permission)
  // The order matters: the details need the summary, and the targets need both.
  const details = readPermissionDetails(permission, summary)
  const targets = listTargets(permission, summary, details)

  return (
    <div className="flex flex-col gap-2 wrap-anywhere">
      {hold && (
        <p className="flex items-center gap-1.5 text-warning">
          <Icon name="shield" className="size-3.5" />
          {[t('chat.permissionCard.heldBySafetyNet'), hold.kind].filter(Boolean).join(' · ')}
        </p>
      )}
      <p className="text-ui-header font-semibold">
        <bdi>{nameSummary(t, summary, displayPath)}</bdi>
      </p>
      <AgentWords text={permission.message} />
      {targets.length > 0 && (
        <ul dir="ltr" className={boxClasses}>
          {targets.map(({ value, isPath, file }, index) => {
            // Only real paths are shortened. Any other target stays as written, apart from hidden
            // characters made visible.
            const shown = isPath ? displayPath(value) : revealHiddenCharacters(value)
            // Used when the target names a file within a folder. `src` and `src/` both become
            // `src/`, so the file name can follow directly.
            const folder = <span className="text-muted-foreground">{shown.replace(/\/?$/, '/')}</span>
            return (
              <li key={index}>
                {file ? (
                  <>
                    {folder}
                    {revealHiddenCharacters(file)}
                  </>
                ) : (
                  shown
                )}
              </li>
            )
          })}
        </ul>
      )}
      {details && <Details details={details} sessionId={permission.sessionID} />}
      <AlwaysCovers permission={permission} />
    </div>
  )
})

/** Nobody may take them for the application's own. */
function AgentWords({ text }: { text: string | undefined }) {
  // Without text the introduction is left out as well. The `bdi` keeps words in a script of the
  // other direction from reordering what is around them.
  const { t } = useI18n()
  return (
    text && (
      <div className="border-s-2 ps-2.5 text-muted-foreground">
        {t('chat.permissionCard.agentSays')}
        <p className="whitespace-pre-wrap">
          <bdi>{revealHiddenCharacters(text)}</bdi>
        </p>
      </div>
    )
  )
}

/** What "always" would allow beyond this request, when its button can't say all of it. */
function AlwaysCovers({ permission }: { permission: PermissionRequest }) {
  const { t } = useI18n()
  const displayPattern = useDisplayPattern()
  const patterns = listUnseenAlways(permission)
  // This has to come before the check of the length: `'all'` is a string, has a length of 3 and no
  // `map`.
  if (patterns === 'all') return <p className="text-muted-foreground">{t('chat.permissionCard.alwaysCoversAll')}</p>
  if (patterns.length === 0) return null
  return (
    <div>
      <p className="mb-1 text-muted-foreground">{t('chat.permissionCard.alwaysCovers')}</p>
      <ul dir="ltr" className={boxClasses}>
        {patterns.map((pattern) => (
          <li key={pattern}>{displayPattern(pattern)}</li>
        ))}
      </ul>
    </div>
  )
}

/**
 * Line breaks and runs of spaces stay as they were written, while long lines wrap instead of
 * scrolling. The components above can use this constant because they run only after the module has
 * loaded.
 */
const boxClasses = 'rounded-lg border bg-background px-2.5 py-2 font-mono text-code whitespace-pre-wrap'

function Details({ details, sessionId }: { details: PermissionDetails; sessionId: string }) {
  const { t } = useI18n()
  const displayPath = useDisplayPath()
  // Only a command needs it, but a hook must run at every render in the same order, so it can't
  // move into its case.
  const sessionDirectory = useSessionRecordSelector(sessionId, null, (session) => session?.directory)
  switch (details.kind) {
    // Without a path the preview takes the file name from the diff itself. Several changes may
    // concern one file, so the index is the key.
    case 'changes':
      return (
        <>
          {details.replacesAll && <p className="font-medium">{t('chat.permissionCard.replaceAll')}</p>}
          {details.files.map(({ path, diff }, index) => (
            <PermissionDiffPreview key={index} diff={diff} filePath={path && displayPath(path)} />
          ))}
        </>
      )
    // The path goes in as it is; the preview reveals hidden characters in its title.
    case 'new-file':
      return <PermissionNewFilePreview content={details.content} filePath={details.path} />
    case 'command': {
      // The command's own directory wins over the session's. When neither is known, the line about
      // it is left out.
      const directory = details.directory ?? sessionDirectory
      return (
        <>
          <AgentWords text={details.description} />
          <CodeBox code={details.command} language="bash" />
          <Facts>
            {directory && (
              <bdi>
                {t('chat.permissionCard.workingDirectory')}{' '}
                <bdi dir="ltr" className="font-mono">
                  {displayPath(directory)}
                </bdi>
              </bdi>
            )}
            {details.timeout && <span>{t('chat.permissionCard.timeLimit', { duration: formatMeasured(details.timeout) })}</span>}
          </Facts>
        </>
      )
    }
    // Headers and body each bring their code together with its language, which is why they are
    // spread into the box.
    case 'web':
      return (
        <>
          <p dir="ltr" className={boxClasses}>
            <StatusBadge className="me-2 font-sans">{details.method}</StatusBadge>
            {revealHiddenCharacters(details.url)}
          </p>
          {details.headers && <CodeBox label={t('chat.permissionCard.headers')} {...details.headers} />}
          {details.body && <CodeBox label={t('chat.permissionCard.body')} {...details.body} />}
          <Facts>
            {[
              details.timeout && t('chat.permissionCard.timeLimit', { duration: formatMeasured(details.timeout) }),
              details.format && t('chat.permissionCard.responseFormat', { format: details.format }),
            ]
              .filter(Boolean)
              .join(' • ') || null}
          </Facts>
        </>
      )
    // Whatever fits no other kind. Each part shows only when there is something in it, and the raw
    // JSON stays folded until the user opens it.
    case 'other':
      return (
        <>
          <AgentWords text={details.description} />
          {details.action && <CodeBox label={t('chat.permissionCard.action')} code={details.action} language="text" />}
          {details.raw && (
            <details>
              <summary className="mb-1 w-fit rounded-sm text-muted-foreground hover:text-foreground">
                {t('chat.permissionCard.showDetails')}
              </summary>
              <CodeBox code={details.raw} language="json" />
            </details>
          )}
        </>
      )
  }
}

function Facts({ children }: { children: ReactNode }) {
  // React draws nothing for children that are false, null or undefined. The paragraph is then
  // empty, and `empty:hidden` takes it away, so that it leaves no gap in the column.
  return <p className="flex flex-wrap gap-x-4 text-meta text-muted-foreground empty:hidden">{children}</p>
}

/**
 * Code runs from left to right in any language of the interface, while the label outside that box
 * follows the interface. Hidden characters are revealed before the block gets the code, so they
 * show there too.
 */
function CodeBox({ label, code, language }: Code & { label?: string }) {
  return (
    <div>
      {label && <p className="mb-1 text-meta text-muted-foreground">{label}</p>}
      <div dir="ltr" className={boxClasses}>
        <CodeBlock code={revealHiddenCharacters(code)} language={language} wrap />
      </div>
    </div>
  )
}
