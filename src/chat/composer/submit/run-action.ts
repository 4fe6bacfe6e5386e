import { translateNow } from '../../../i18n/translate-now'
import { lateModule, loadAnyway } from '../../../ui/late-module'
import { toast } from '../../../ui/toast'
import { handleSlashRedo, handleSlashUndo } from '../../sending/take-backs'
import type { Composer } from '../composer-types'
import { clearText, giveBackContent, noContent, takeContent } from '../content/composer-content'
import { getComposerText } from '../content/composer-texts'
import type { ActionCommand, EnteredAction } from './composer-commands'

const lateCommands = lateModule(() => import('./session-commands'))

/**
 * Attachments and quotes stay in the composer, unless the command has a message of its own. All comes back when the action fails.
 * `isPreset`: the command was chosen, and what is written there is no part of it.
 */
export async function runAction(composer: Composer, command: ActionCommand | EnteredAction, isPreset = false): Promise<void> {
  const { target } = composer
  const { sessionId, identity, directory } = target
  if (sessionId === null && !('entered' in command && command.entered.worksInDraft))
    return void toast.info(translateNow('chat.chatInput.toast.notBegun', { command: `/${command.name}` }))
  const { text, mentions } = getComposerText(identity)
  const isMessage = !isPreset && command.name === 'fork' && command.argument !== ''
  const content = isMessage ? takeContent(target) : { ...noContent, text, mentions: [...mentions] }
  if (!isPreset && !isMessage) clearText(identity)
  const giveBack = () => !isPreset && giveBackContent(target, content)
  if ('entered' in command) {
    const outcome = await command.entered.run({ sessionId, directory }, command.argument)
    if (outcome === false) giveBack()
    return
  }
  if (sessionId === null) return
  const { name, argument } = command
  if (name === 'timeline') return composer.openTimeline()
  // A fork begins with it, and afterwards the window may show what another session ran with last.
  const choice = composer.readChoice()
  // Not once it is done: by then the user may write elsewhere.
  composer.onSent()
  try {
    // What is sent next waits for these from now on.
    if (name === 'undo') await handleSlashUndo(sessionId)
    else if (name === 'redo') await handleSlashRedo(sessionId)
    else {
      const { compactSession, forkSession } = await loadAnyway(lateCommands)
      await (name === 'fork'
        ? forkSession({ ...target, sessionId }, choice, { ...(isMessage ? content : noContent), text: argument })
        : compactSession({ ...target, sessionId }))
    }
  } catch (error) {
    giveBack()
    const { tellCommandFailure } = await loadAnyway(lateCommands)
    tellCommandFailure(name, error)
  }
}
