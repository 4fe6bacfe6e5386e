/*
 * Connects the stored permission modes with the HTTP routes that read and set them, and with the
 * replies given in the user's place. A choice goes into the book, which then prompts another look
 * at requests still waiting; a deleted session loses its entry.
 */
import { permissionModeChange } from '../../src/contract/permissions'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { requestDirectory } from '../http/directory'
import type { Room } from '../services'
import { AutomaticReplies } from './automatic-replies'
import { scopeOf } from './mode-book'

/** Whether a session's permission requests wait for the user; the modes hold in every window. */
export const permissionsRoom: Room<'permissionModes'> = ({ http }, services) => {
  const { openCode, log } = services
  const book = services.permissionModes
  const replies = new AutomaticReplies(services, book)
  book.onChoice((mode) => {
    // Not awaited, so the PUT may answer with the new table before the waiting requests are
    // settled.
    if (mode && mode !== 'ask') void replies.considerOpenRequests()
  })

  openCode.onEvent(({ type, data }) => {
    if (type !== 'session.deleted') return
    // For a session without a mode this ends early, with nothing written or published.
    book
      .change(openCode.spaceOf(String(data.sessionID)) ?? '', String(data.sessionID), null)
      .catch((error) => log.warn('permissions', 'The mode of a deleted session could not be forgotten', error))
  })

  http.get('/api/permission-auto-accept', ({ req }) => answerJson(book.table(scopeOf(requestDirectory(req.raw)))))

  http.put('/api/permission-auto-accept/sessions/:id', async ({ req }) => {
    const { mode, directory } = await readBody(req.raw, permissionModeChange)
    const scope = scopeOf(directory ?? requestDirectory(req.raw))
    await book.change(scope, req.param('id'), mode)
    return answerJson(book.table(scope))
  })
}
