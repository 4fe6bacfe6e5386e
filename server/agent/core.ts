import type { EventHub } from './events/event-hub'
import type { FormDesk } from './forms/form-desk'
import type { Kernel } from './kernel'
import type { PermissionDesk } from './permissions/permission-desk'
import type { Locations } from './projects/locations'
import type { ProjectList } from './projects/project-list'
import type { Scheduler } from './sessions/scheduler'
import type { SessionBook } from './sessions/session-book'
import type { SessionService } from './sessions/session-service'
import type { SnapshotStore } from './snapshots/snapshot-store'

/** What the kernel's own groups of calls work with. The rest of the agent sees `Kernel` only. */
export type Core = {
  kernel: Kernel
  hub: EventHub
  book: SessionBook
  sessions: SessionService
  scheduler: Scheduler
  snapshots: SnapshotStore
  permissions: PermissionDesk
  forms: FormDesk
  locations: Locations
  projects: ProjectList
  version: string
  /** The address it listens on, known once it does. */
  url(): string
}
