import { chat } from './ar/chat'
import { common } from './ar/common'
import { dialog } from './ar/dialog'
import { errorBoundary } from './ar/error-boundary'
import { header } from './ar/header'
import { numberInput } from './ar/number-input'
import { projects } from './ar/projects'
import { sessions } from './ar/sessions'
import { settings } from './ar/settings'
import { sortableTabsStrip } from './ar/sortable-tabs-strip'
import { spaces } from './ar/spaces'
import { textarea } from './ar/textarea'
import { worktree } from './ar/worktree'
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
