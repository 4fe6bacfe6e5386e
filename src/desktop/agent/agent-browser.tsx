/*
 * Draws nothing; while mounted, it hands each browser-control request from the app's event stream
 * to the answering functions, and aborts a request once its end is announced.
 */
import { useEffect } from 'react'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { answerBrowserRequest, leaveBrowserRequests, stopBrowserRequest } from './answer-request'

/** Lets agents work in the pages of this window. */
export function AgentBrowser() {
  useEffect(() => {
    const stop = subscribeAppEvents((event) => {
      if (event.type === 'browser-control-request') void answerBrowserRequest(event)
      else if (event.type === 'browser-control-ended') stopBrowserRequest(event.requestId)
    })
    // Claimed requests must get their failure answer before the page is gone.
    window.addEventListener('pagehide', leaveBrowserRequests)
    return () => {
      stop()
      window.removeEventListener('pagehide', leaveBrowserRequests)
    }
  }, [])
  return null
}
