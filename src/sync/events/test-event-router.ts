import { captureRuntime } from '../../runtime/runtime-guard'
import type { ChildStoreRegistry } from '../directories/child-store-registry'
import { EventRouter } from './event-routing'

/** For tests: brings events into the stores, and tells nobody else of them. */
export function createTestRouter(registry: ChildStoreRegistry): EventRouter {
  return new EventRouter({
    registry,
    runtime: captureRuntime(),
    onDirectoryEvents() {},
    onPartChange() {},
    onMessageEnd() {},
    claimPermission: () => null,
    onGlobalForm() {},
    onServerConnected() {},
  })
}
