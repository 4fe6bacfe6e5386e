import { permissionModeChange } from '../../src/contract/permissions'
import { readBody } from '../http/body'
import { requestDirectory } from '../http/directory'
import type { Room } from '../services'
import { AutomaticReplies } from './automatic-replies'
import { ModeBook, type Scope, scopeOf } from './mode-book'

const fresh = { 'cache-control': 'no-store' }

/** Whether a session's permission requests wait for the user; the modes hold in every window. */
export const permissionsRoom: Room = ({ http }, services) => {
  const { openCode, stream, log, environment } = services
  const opening = ModeBook.open(environment.dataDirectory)
  opening.catch((error) => log.warn('permissions', 'The permission modes could not be read', error))
  const replies = new AutomaticReplies(services, opening)

  function announce(book: ModeBook, scope: Scope): void {
    const properties = { ...book.table(scope), ...(scope && { spaceId: scope }) }
    stream.publish({ type: 'morvalen:permission-auto-accept.updated', properties })
  }

  openCode.onEvent(({ type, data }) => {
    if (type !== 'session.deleted') return
    void opening
      .then(async (book) => {
        if (await book.change('', String(data.sessionID), null)) announce(book, '')
      })
      .catch((error) => log.warn('permissions', 'The mode of a deleted session could not be forgotten', error))
  })

  http.get('/api/permission-auto-accept', async (context) => {
    return context.json((await opening).table(scopeOf(requestDirectory(context.req.raw))), 200, fresh)
  })

  http.put('/api/permission-auto-accept/sessions/:id', async (context) => {
    const { mode, directory } = await readBody(context.req.raw, permissionModeChange)
    const book = await opening
    const scope = scopeOf(directory ?? requestDirectory(context.req.raw))
    if (await book.change(scope, context.req.param('id'), mode)) announce(book, scope)
    if (mode !== 'ask') void replies.considerOpenRequests()
    return context.json(book.table(scope), 200, fresh)
  })
}
