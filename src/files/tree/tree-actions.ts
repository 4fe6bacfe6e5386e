import type { FilesApi } from '../../runtime/files/files-api'
import type { MenuPlace } from '../../shell/sidebar-view-store'
import type { FileDialogRequest } from './file-dialog'
import type { TreeNode } from './tree-rows'

/** What the rows of a tree ask of it. The object stays the same while the tree shows the same workspace. */
export type TreeActions = {
  root: string
  files: FilesApi | undefined
  toggle(path: string): void
  /** `pin`: the file keeps its tab when the next one is looked at. */
  select(node: TreeNode, options?: { pin?: boolean }): void
  refresh(path: string): Promise<void>
  refreshAll(): void
  openDialog(kind: FileDialogRequest['kind'], node: TreeNode): void
  setMenu(menu: { path: string; place: MenuPlace } | null): void
  pickFiles(folder: string): void
  findTree(): HTMLElement | null
}
