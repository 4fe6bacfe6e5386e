import { isRecord } from '../../lib/is-record'
import { callPhone, followPhone } from '../../runtime/phone-plugins'

/** Marks a page that knows the link with which the application began: the phone names it again after every reload. */
const startedKey = 'morvalen.launch-link-read'

/** In milliseconds. So long the phone may tell of that link by both ways; later the same link is another wish. */
const startTime = 3_000

/** Hands on each link that the application is opened with, the first one, too. Answers how to stop. */
export function followOpenedLinks(open: (url: string) => void): () => void {
  const startedAt = Date.now()
  let last: string | null = null
  const tell = (url: unknown) => {
    if (typeof url !== 'string' || (url === last && Date.now() - startedAt < startTime)) return
    last = url
    open(url)
  }
  const isReload = sessionStorage.getItem(startedKey) !== null
  sessionStorage.setItem(startedKey, 'true')
  const stop = followPhone<{ url?: string }>('App', 'appUrlOpen', ({ url }) => tell(url))
  callPhone('App', 'getLaunchUrl').then(
    (launch) => {
      if (!isReload && isRecord(launch)) tell(launch.url)
    },
    () => {},
  )
  return stop
}
