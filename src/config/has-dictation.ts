import type { ConfigState } from './config-store'

/** Models on the server's machine need no setting up. */
export function hasDictation({ dictationEnabled, sttProvider, sttServerUrl }: ConfigState): boolean {
  return dictationEnabled && (sttProvider === 'local' || sttServerUrl !== '')
}
