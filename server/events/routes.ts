import type { Room } from '../services'
import type { NoticeStreams } from './notice-hub'

export const eventsRoom: Room = ({ http }, services) => {
  // The other rooms only publish; the streams themselves are this room's business.
  const notices = services.notices as NoticeStreams

  http.get('/api/morvalen/events', () => {
    const headers = { 'content-type': 'text/event-stream', 'cache-control': 'no-store', 'x-accel-buffering': 'no' }
    return new Response(notices.open(), { headers })
  })
}
