import { memo, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { useFocusWhenAsked } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import { getFocusedAtPress, isPointerAtWork } from '../../ui/finger-at-work'
import { recoverFocus } from '../../ui/row-focus'
import { goOnAtEnd, isTextEntryTarget } from '../../ui/text-entry'
import { Button } from '../../ui/button'
import { pressIntoField } from '../../ui/field-box'
import { IconButton } from '../../ui/icon-button'
import { lateView } from '../../ui/late-view'
import { Spinner } from '../../ui/spinner'
import { Textarea } from '../../ui/textarea'
import { untilRefreshed } from '../state/git-state'
import { hasSameIndex } from '../state/same-index'
import { CommitAndPushButton } from '../sync/commit-and-push-button'
import { isAllPushed } from '../sync/sync-plan'
import { stopAmending } from './amend'
import { filesToCommit, isStaged } from './changes-rows'
import { CommitFailure } from './commit-failure'
import { commitStaged } from './commit-staged'
import { changeCommitWork, commitKey, keepMessageFromMerge, useCommitWork } from './commit-store'
import { findPanel } from './find-panel'
import { StopButton } from './stop-button'
import { typeInstead, writeCommitMessage } from './write-message'

const GitmojiPicker = lateView(() => import('./gitmoji-picker').then((module) => module.GitmojiPicker))

type CommitComposerProps = { directory: string; status: GitStatus; field: RefObject<HTMLTextAreaElement | null>; isVisible: boolean }

/** While nothing is staged it also tells of the other files, as they would all be committed. */
export const CommitComposer = memo(Composer, (one, other) => {
  const isOfIndex = one.status.files === other.status.files || one.status.files.some(isStaged)
  return one.directory === other.directory && one.isVisible === other.isVisible && isOfIndex && hasSameIndex(one.status, other.status)
})

function Composer({ directory, status, field, isVisible }: CommitComposerProps) {
  const { t } = useI18n()
  const { message, highlights, running, amended, beforeMerge, failure } = useCommitWork(directory)
  const hasGitmojis = useConfigStore((state) => state.settingsGitmojiEnabled)
  const isSpellChecked = useUIStore((state) => state.inputSpellcheckEnabled)
  const [isPicking, setIsPicking] = useState(false)
  const key = commitKey(directory)
  const { files, areStaged } = filesToCommit(status, amended !== null)
  const count = files.length
  const isMerge = status.attentionReason === 'merge'
  const hasConflicts = status.files.some(({ index }) => index === 'U')
  const isReworded = amended !== null && message.trim() !== amended.message.trim()
  const canCommit = running === null && !hasConflicts && (isMerge || ((count > 0 || isReworded) && message.trim() !== ''))
  const lacksMessage = !canCommit && running === null && !hasConflicts && count > 0 && message.trim() === ''
  const [isReminded, setReminded] = useState(false)
  const write = (text: string) => {
    setReminded(false)
    // Whoever goes on in what was left in the field writes the merge's own message.
    changeCommitWork(key, { message: text, beforeMerge: isMerge ? (beforeMerge ?? '') : beforeMerge })
  }
  const nameAction = () => {
    if (isMerge) return t('gitView.commit.finishMerge')
    if (amended) return t('gitView.commit.amend')
    if (count === 0) return t('gitView.commit.commit')
    if (count === 1) return t('gitView.commit.commitFile')
    return t(areStaged ? 'gitView.commit.commitFiles' : 'gitView.commit.commitAll', { count })
  }
  // With the last changes the field goes, too. What is typed from the press on is for the agent, and not for a next message.
  const isLast = count === status.files.length && files.every(({ working_dir: letter }) => !areStaged || letter === ' ')
  const isDone = running === 'commit' && isLast
  useLayoutEffect(() => {
    // By itself it keeps the keys until the next picture.
    if (isDone) field.current?.blur()
  }, [field, isDone])
  useEffect(() => {
    // Without conflicts a merge is mostly over in a moment, while somebody goes on typing.
    const isTyping = document.activeElement === field.current && field.current?.value !== ''
    if (!isMerge || hasConflicts || !isTyping) keepMessageFromMerge(key, isMerge)
  }, [field, key, isMerge, hasConflicts])
  const amendedCommit = amended?.commit
  useEffect(() => {
    if (amendedCommit) writeOn(field.current)
  }, [field, amendedCommit])
  useFocusWhenAsked('commit-message', isVisible, () => writeOn(field.current))
  const hasFocus = useRef(false)
  const { isMobile, hasCoarsePointer } = useDeviceInfo()
  useEffect(() => {
    // On a phone it would bring up the keyboard.
    if (running !== null || !hasFocus.current || hasCoarsePointer) return
    // Whoever has pressed a button here in the middle of another text goes on with that.
    const isElsewhere = isPointerAtWork() && (isTextEntryTarget(getFocusedAtPress()) || field.current?.value === '')
    // With the last change the field goes, too, and would take the next words along.
    if (!isElsewhere) void untilRefreshed(directory).then(() => recoverFocus(() => field.current))
  }, [field, running, hasCoarsePointer, directory])
  /** Whoever commits by Enter goes on at what comes next. After a press or while typing, a blank there would send the branch out. */
  const isEntered = useRef(false)
  useLayoutEffect(
    () => () => {
      if (hasFocus.current) recoverFocus(() => (isEntered.current ? document.querySelector<HTMLElement>('[data-sync]') : findPanel()))
    },
    [],
  )

  return (
    <section
      aria-label={t('gitView.commit.commit')}
      className="m-2.5 mt-1 flex flex-col gap-2 rounded-lg border bg-card p-2.5 focus-within:border-border-strong"
      onFocus={() => (hasFocus.current = true)}
      onPointerDownCapture={() => (isEntered.current = false)}
      onMouseDown={pressIntoField}
      onKeyDownCapture={({ key, target, ctrlKey, metaKey }) => {
        isEntered.current = key === 'Enter' && (ctrlKey || metaKey || target !== field.current)
      }}
      // A button that is disabled while the commit is made loses the focus to nobody, or to what is asked meanwhile.
      onBlur={({ relatedTarget }) => (hasFocus.current &&= relatedTarget === null || relatedTarget.closest('[role="dialog"]') !== null)}
    >
      {failure && <CommitFailure directory={directory} failure={failure} onDismiss={() => changeCommitWork(key, { failure: null })} />}
      {amended && <AmendNotice directory={directory} status={status} commit={amended.commit} />}
      <Textarea
        ref={field}
        simple
        disabled={isDone}
        value={message}
        onChange={(event) => write(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey) return
          event.preventDefault()
          if (canCommit) void commitStaged(directory)
          setReminded(lacksMessage)
        }}
        rows={1}
        spellCheck={isSpellChecked || isMobile}
        autoCorrect={hasCoarsePointer ? 'on' : 'off'}
        autoCapitalize={hasCoarsePointer ? 'sentences' : 'off'}
        aria-label={t('gitView.commit.messageAria')}
        placeholder={t(isMerge ? 'gitView.commit.mergePlaceholder' : 'gitView.commit.messagePlaceholder')}
        className="max-h-50 min-h-6 px-1 pointer-coarse:py-2.5"
      />
      {highlights.length > 0 && (
        <div className="flex items-start gap-2 rounded-md bg-muted px-2 py-1.5 text-muted-foreground">
          <div className="min-w-0 flex-1">
            <h3 className="font-medium">{t('gitView.commit.highlights.title')}</h3>
            <ul className="list-disc ps-4">
              {highlights.map((highlight) => (
                <li key={highlight}>
                  <bdi>{highlight}</bdi>
                </li>
              ))}
            </ul>
          </div>
          <IconButton
            icon="add"
            label={t('gitView.commit.highlights.insert')}
            onClick={() => {
              const longer = `${message.trimEnd()}\n\n${highlights.map((one) => `- ${one}`).join('\n')}`
              typeInstead(field.current, longer)
              changeCommitWork(key, { highlights: [], message: longer })
            }}
          />
          <IconButton icon="close" label={t('gitView.commit.dismiss')} onClick={() => changeCommitWork(key, { highlights: [] })} />
        </div>
      )}
      <div className="mv-touch-buttons flex flex-wrap items-center justify-end gap-1">
        <IconButton
          icon={running === 'generate' ? 'loader-4' : 'sparkling'}
          iconClassName={running === 'generate' ? 'animate-spin' : undefined}
          label={t(running === 'generate' ? 'gitView.commit.generating' : 'gitView.commit.generate')}
          disabled={running !== null || count === 0}
          onClick={() => {
            keepMessageFromMerge(key, isMerge)
            void writeCommitMessage(directory, status, { files, areStaged }, field.current)
          }}
        />
        {hasGitmojis && <IconButton icon="emotion-happy" label={t('gitView.commit.addGitmoji')} onClick={() => setIsPicking(true)} />}
        <span
          role="status"
          className="line-clamp-3 min-w-0 flex-1 ps-1 leading-tight not-empty:basis-24 wrap-break-word text-muted-foreground"
        >
          {hasConflicts
            ? t('gitView.operation.conflictsLeft')
            : isReminded && lacksMessage
              ? t('gitView.commit.writeMessage')
              : count === 0 && status.files.length > 0 && !isMerge && !isReworded && t('gitView.commit.stageFilesHint')}
        </span>
        {running === 'commit' && <StopButton directory={directory} />}
        {/* It comes once the remotes are known, and must not push the other one from under the pointer. */}
        <CommitAndPushButton {...{ directory, status }} disabled={!canCommit} commit={() => commitStaged(directory)} />
        <Button size="sm" disabled={!canCommit} onClick={() => void commitStaged(directory)}>
          {running === 'commit' && <Spinner />}
          {running === 'commit' ? t('gitView.commit.committing') : nameAction()}
        </Button>
      </div>
      {isPicking && (
        <GitmojiPicker onClose={() => setIsPicking(false)} onPick={(gitmoji) => write(message ? `${gitmoji} ${message}` : `${gitmoji} `)} />
      )}
    </section>
  )
}

function AmendNotice({ directory, status, commit }: { directory: string; status: GitStatus; commit: string }) {
  const { t } = useI18n()
  // Somebody has committed in a terminal or begun a merge, or another branch is checked out.
  const isGone = status.commit !== commit || status.attentionReason !== undefined
  useEffect(() => {
    if (isGone) stopAmending(directory, true)
  }, [isGone, directory])
  const isPushed = isAllPushed(status)
  return (
    <div className="flex items-center gap-2 rounded-md bg-muted ps-2 text-muted-foreground">
      <p className="min-w-0 flex-1 py-1.5">
        {t('gitView.commit.amending')} {isPushed && t('gitView.commit.amendingPushed')}
      </p>
      <IconButton icon="close" label={t('gitView.common.cancel')} onClick={() => stopAmending(directory)} />
    </div>
  )
}

/** Unlike a press beside the field this may come from where it is out of sight. */
function writeOn(field: HTMLTextAreaElement | null): void {
  field?.focus()
  goOnAtEnd(field)
}
