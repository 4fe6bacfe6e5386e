import { agentToolServerName } from '../../src/contract/agent-tools'
import { readSetting } from '../../src/contract/settings'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { toolServerPath } from '../opencode/experimental-calls'
import type { Services } from '../services'
import { agentTools, enabledTools } from './tool-table'

/** Tells for which folder OpenCode calls a tool: it says no more of the session. */
export const folderHeader = 'x-morvalen-folder'

/** A page may wait for its answer overnight. */
const longestCall = 24 * 60 * 60 * 1000
/** In milliseconds. */
const pauseAfterFailure = 30_000

export function offerTools(services: Services, url: string, authorization: string): void {
  const { settings } = services
  const { offerAgain } = offerServer(services, agentToolServerName, () => ({
    url,
    authorization,
    isDisabled: enabledTools(settings).length === 0,
  }))
  settings.onChange((keys) => agentTools.some(({ enabledBy }) => keys.has(enabledBy)) && offerAgain())
}

type OfferedServer = { url: string; authorization: string; isDisabled: boolean }

/**
 * Tells OpenCode of a server with tools of ours. It keeps MCP servers by folder and only while it runs, so each folder is told when it
 * is first heard of, at the latest before its first prompt, and again after a restart, a change of the settings, or when OpenCode has
 * dropped what it held for the folder.
 */
export function offerServer({ openCode, folders, settings, workspace, log }: Services, name: string, read: () => OfferedServer) {
  const told = new Map<string, Promise<void>>()

  function offer(directory: string): Promise<void> {
    const offered = send(directory)
    told.set(directory, offered)
    return offered
  }

  async function send(directory: string): Promise<void> {
    const { url, authorization, isDisabled } = read()
    const config = {
      type: 'remote',
      url,
      headers: { authorization, [folderHeader]: encodeURIComponent(directory) },
      oauth: false,
      disabled: isDisabled,
      codemode: readSetting(settings.read(), 'agentToolsCodeMode'),
      timeout: { execution: longestCall },
    }
    const request = { method: 'PUT', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ config }), directory }
    try {
      const answer = await openCode.request(toolServerPath(name), request)
      await answer.body?.cancel()
      if (!answer.ok) log.warn('agent-tools', `OpenCode answered ${answer.status} when it was offered the tools.`)
      // It is told again at the folder's next event after that.
      if (answer.status >= 500) setTimeout(() => told.delete(directory), pauseAfterFailure).unref()
    } catch {
      // OpenCode is down, and is told when it is back.
      told.delete(directory)
    }
  }

  function offerAnew(): void {
    told.clear()
    void offer(workspace.currentDirectory())
  }
  void openCode.waitUntilReady(60_000).then((isReady) => (isReady ? offer(workspace.currentDirectory()) : undefined))
  openCode.onGap((space) => space === null && offerAnew())
  folders.onDropped((directory, isInUse) => {
    // A prompt would begin before they are there if they were offered only then.
    if (told.delete(directory) && isInUse) void offer(directory)
  })
  // An isolated space doesn't reach this server, and must not learn what opens it.
  const offerOnce = (directory: string) => told.get(directory) ?? (spaceIdOfDirectory(directory) ? undefined : offer(directory))
  folders.onPrepare(offerOnce)
  openCode.onEvent(({ location }) => void (location && offerOnce(location.directory)))
  const offerAgain = () => {
    for (const directory of told.keys()) void offer(directory)
  }
  settings.onChange((keys) => keys.has('agentToolsCodeMode') && offerAgain())
  return { offerAgain }
}
