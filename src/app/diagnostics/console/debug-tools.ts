import { getAppStatus } from './app-status'
import { diagnoseSessionDirectory } from './diagnose-session-directory'
import * as messages from './inspect-messages'

/** For a developer at the console: `__opencodeDebug.getAppStatus()`. None of the tools changes anything. */
export function offerDebugTools(): void {
  Object.assign(window, { __opencodeDebug: { ...messages, getAppStatus, diagnoseSessionDirectory } })
}
