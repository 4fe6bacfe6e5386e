import { ContextMenu } from '@base-ui/react/context-menu'
import { Dialog } from '@base-ui/react/dialog'
import { Drawer } from '@base-ui/react/drawer'
import { Menu } from '@base-ui/react/menu'
import { Popover } from '@base-ui/react/popover'
import { Select } from '@base-ui/react/select'
import { Tooltip } from '@base-ui/react/tooltip'
import { returningToWriter } from './return-to-writer'

/** The headless primitives of all that floats. Reach them through `late-library.ts`: they are no part of the first screen. */
export const library = {
  ContextMenu,
  Dialog,
  Drawer,
  Menu: { ...Menu, Popup: returningToWriter(Menu.Popup) },
  Popover: { ...Popover, Popup: returningToWriter(Popover.Popup) },
  Select: { ...Select, Popup: returningToWriter(Select.Popup) },
  Tooltip,
}
