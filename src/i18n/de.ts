import { chat } from './de/chat'
import { common } from './de/common'
import { dialog } from './de/dialog'
import { errorBoundary } from './de/error-boundary'
import { header } from './de/header'
import { numberInput } from './de/number-input'
import { projects } from './de/projects'
import { sessions } from './de/sessions'
import { settings } from './de/settings'
import { sortableTabsStrip } from './de/sortable-tabs-strip'
import { spaces } from './de/spaces'
import { textarea } from './de/textarea'
import { worktree } from './de/worktree'
import type { Dictionary } from './translate'

export const dict: Dictionary = {
  ...chat,
  ...common,
  ...dialog,
  ...errorBoundary,
  ...header,
  ...numberInput,
  ...projects,
  ...sessions,
  ...settings,
  ...sortableTabsStrip,
  ...spaces,
  ...textarea,
  ...worktree,
}
