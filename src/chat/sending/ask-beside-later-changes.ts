import { findFilesChangedByOthers } from '../../kit/diffs/files-of-others'
import { listSavesSince } from '../../kit/files/file-drafts'
import { whenFilesAreSaved } from '../../kit/files/save-draft'
import { formatList } from '../../i18n/format-list'
import { translateNow } from '../../i18n/translate-now'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { pathBaseName, resolvePath } from '../../lib/paths'
import type { MessageRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { untilTypingPauses } from '../../ui/typing'
import { readChangeTimes } from './change-times'
import type { RevertedFiles } from './reverted-files'

/** In milliseconds: not every disk counts time as finely as OpenCode. */
const tolerance = 1_000
const mostNames = 3

type Concerned = {
  directory: string
  /** The messages that are to be taken back: the files that they changed become what they were before. */
  messages?: readonly MessageRecord[]
  /** What is taken back already comes back first, and nothing keeps what was written into its files meanwhile. */
  reverted: RevertedFiles
  /** When the first message of those came that are taken back already. */
  revertedSince?: number
  /** Called once where the times of the files don't settle it: more may be known of `reverted`, and takes longer to find out. */
  learnMore?: () => Promise<RevertedFiles | null>
}

/**
 * Files go back and forth as a whole, with what the user, a pull or another session has written into them. Answers whether to go on;
 * asks only when there is such a file.
 */
export async function askBesideLaterChanges({
  directory,
  messages = [],
  reverted,
  revertedSince = Infinity,
  learnMore,
}: Concerned): Promise<boolean> {
  const runtime = captureRuntime()
  const changedAt = new Map<string, number>()
  for (const message of messages) {
    if (message.role !== 'assistant') continue
    for (const file of message.snapshot?.files ?? []) {
      const path = resolvePath(directory, file)
      changedAt.set(path, Math.max(message.time.completed ?? Infinity, reverted.writtenAt.get(path) ?? 0) + tolerance)
    }
  }
  // What was being typed is saved when its editor is left, as by the click that led here.
  await whenFilesAreSaved()
  const revertedPaths = reverted.files.map(({ path }) => path)
  // OpenCode notes every file that changes while the agent is at work, after each of its steps, unless it keeps no snapshots of the folder.
  const step = messages.findLast((message) => message.role === 'assistant' && message.snapshot && !message.time.completed)
  const savedMeanwhile = [
    ...listSavesSince(directory, messages[0]?.time.created ?? Infinity).filter(({ path }) => changedAt.has(path)),
    ...listSavesSince(directory, step?.time.created ?? Infinity),
    // What was saved there later has been taken back already.
  ].flatMap(({ path, savedAt }) => (savedAt >= revertedSince && revertedPaths.includes(path) ? [] : path))
  const times = await readChangeTimes(directory, [...new Set([...changedAt.keys(), ...revertedPaths])])
  runtime.assertCurrent()
  const revertedTimes = reverted.files.flatMap(({ path, isGone }) => (isGone ? [] : (times.get(path) ?? [])))
  // Of a revert from elsewhere the oldest file tells the time, and a single one nothing.
  const isUnknown = !reverted.isNoted && revertedTimes.length === 1
  const untilThen = isUnknown ? -Infinity : Math.min(...revertedTimes) + tolerance
  for (const { path, isGone } of reverted.files) {
    const noted = reverted.isNoted ? reverted.writtenAt.get(path) : undefined
    changedAt.set(path, isGone ? -Infinity : (noted ?? untilThen))
  }
  const writtenLater = [...times].filter(([path, time]) => time > changedAt.get(path)!).map(([path]) => path)
  const later = [...new Set([...writtenLater, ...savedMeanwhile])]
  // After a revert from elsewhere a pull or a checkout may have written all of its files at once: then none seems to be later.
  if (later.length > 0 || (!reverted.isNoted && reverted.files.length > 0)) {
    const known = await learnMore?.()
    runtime.assertCurrent()
    if (known) return askBesideLaterChanges({ directory, messages, reverted: known, revertedSince })
  }
  if (later.length > 0) {
    const files = nameFiles(later)
    const isLost = writtenLater.some((path) => revertedPaths.includes(path))
    const isGuess = isUnknown && later.length === 1
    await untilTypingPauses()
    runtime.assertCurrent()
    const isMeant = await confirmQuestion.ask({
      title: translateNow(isGuess ? 'chat.revert.changed.guessTitle' : 'chat.revert.changed.title'),
      message: translateNow(isGuess ? 'chat.revert.changed.guess' : isLost ? 'chat.revert.changed.lost' : 'chat.revert.changed.message', {
        files,
      }),
      action: translateNow(messages.length > 0 ? 'chat.revert.changed.takeBack' : 'chat.revert.changed.restore'),
      destructive: isLost,
    })
    if (!isMeant) return false
  }
  const ofOthers = (await findFilesChangedByOthers(directory, messages)).filter((path) => !later.includes(path))
  runtime.assertCurrent()
  if (ofOthers.length === 0) return true
  await untilTypingPauses()
  runtime.assertCurrent()
  return confirmQuestion.ask({
    title: translateNow('chat.revert.changed.othersTitle'),
    message: translateNow('chat.revert.changed.others', { files: nameFiles(ofOthers) }),
    action: translateNow('chat.revert.changed.takeBack'),
  })
}

function nameFiles(paths: readonly string[]): string {
  const names = paths.map((path) => revealHiddenCharacters(pathBaseName(path)))
  return formatList(names.length > mostNames ? [...names.slice(0, mostNames), '…'] : names)
}
