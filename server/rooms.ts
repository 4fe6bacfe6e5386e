import { accessRoom, entranceRoom } from './access/routes'
import { configRoom } from './config/routes'
import { eventsRoom } from './events/routes'
import { filesRoom, previewFilesRoom } from './files/routes'
import type { RoomTable } from './http/app'
import { openCodeRoom } from './opencode/routes'
import { pagesRoom } from './pages/routes'
import { permissionsRoom } from './permissions/routes'
import { sessionsRoom } from './sessions/routes'
import { settingsRoom } from './settings/routes'
import { themesRoom } from './themes/routes'

export const rooms: RoomTable = {
  open: [pagesRoom, entranceRoom, previewFilesRoom],
  // Whatever no other room knows goes on to OpenCode, so its room comes last.
  guarded: [accessRoom, settingsRoom, filesRoom, sessionsRoom, eventsRoom, themesRoom, configRoom, permissionsRoom, openCodeRoom],
}
