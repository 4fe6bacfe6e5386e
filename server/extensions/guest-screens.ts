/*
 * Lets several browser sockets watch one shared screen per extension, starting the extension's
 * service when the first of them arrives. `show` checks that the extension may show anything,
 * joins the screen that is there or opens one, and then adds the socket. A screen that ends or
 * can't be opened leaves the map, so that the next `show` starts afresh.
 */
import type { WebSocket } from 'ws'
import { isGuestActive } from '../../src/contract/extensions'
import type { GuestSurfaceMessage, SurfaceEnd } from '../../src/contract/guest-surface'
import type { Log } from '../log'
import { GuestScreen } from './guest-screen'
import type { Extension, InstalledExtensions } from './installed'
import type { RunningServices } from './running-services'

/** The screens that somebody looks at, by extension. */
export class GuestScreens {
  /**
   * Promises, so that a socket that comes while the screen still opens waits for the same start.
   */
  readonly #screens = new Map<string, Promise<GuestScreen>>()
  #isClosing = false

  constructor(
    private readonly extensions: InstalledExtensions,
    private readonly running: RunningServices,
    private readonly log: Log,
  ) {}

  async show(id: string, socket: WebSocket): Promise<void> {
    const extension = this.#find(id)
    if (!extension) return end(socket, 'disabled')
    const screen = this.#screens.get(id) ?? this.#open(extension)
    try {
      const opened = await screen
      // The window may have gone during the wait. Then its socket isn't added.
      if (socket.readyState === socket.OPEN) opened.add(socket)
      else opened.leaveIfAlone()
    } catch (error) {
      this.log.warn('extensions', `The screen of ${id} could not be opened.`, error)
      end(socket, 'failed')
    }
  }

  /** Windows come back by themselves once the server is there again. */
  close(): void {
    this.#isClosing = true
  }

  #find(id: string): Extension | null {
    const extension = this.extensions.get(id)
    return extension && isGuestActive(extension.guest) && extension.guest.surface ? extension : null
  }

  #open(extension: Extension): Promise<GuestScreen> {
    const { id, filesKey } = extension.guest
    const opening = this.running.use(extension).then(({ socket, stopped, leave }) => {
      let isOver = false
      return new GuestScreen({
        socketPath: socket,
        stopped,
        onEnd: () => {
          // However often the screen reports its end, `leave` runs at most once.
          if (!isOver) leave()
          isOver = true
          forget()
        },
        reasonOfEnd: (failure) => {
          const now = this.#find(id)
          if (!now) return 'disabled'
          // An update gives the extension another `filesKey`. The end of the replaced screen then
          // gets no reason, as when the server closes.
          if (this.#isClosing || now.guest.filesKey !== filesKey) return null
          if (failure === null) return 'stopped'
          this.log.warn('extensions', `The screen of ${id} has ended.`, failure)
          return 'failed'
        },
      })
    })
    const forget = () => {
      // Another opening may stand under this id by now, and it must stay.
      if (this.#screens.get(id) === opening) this.#screens.delete(id)
    }
    opening.catch(forget)
    this.#screens.set(id, opening)
    return opening
  }
}

function end(socket: WebSocket, reason: SurfaceEnd): void {
  socket.send(JSON.stringify({ type: 'ended', reason } satisfies GuestSurfaceMessage))
  socket.close(1000)
}
