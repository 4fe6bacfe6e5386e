/*
 * Checks what makes way when a panel opens on the right: nothing, the sidebar, the left panel or
 * both. Each case states only the widths that differ from the shared defaults.
 */
import { expect, test } from 'vitest'
import { resolveSideZoneSpace } from './side-zone-space'

const nothing = { collapseSidebar: false, displace: null }

// In the second case the chat would get 708 - 540 = 168 of its 350, so 182 are missing and the
// sidebar's 272 cover them.
test.each([
  ['there is room', { rowWidth: 1124, rightWidth: 540 }, nothing],
  ['the sidebar gives enough', { rowWidth: 708, rightWidth: 540 }, { collapseSidebar: true, displace: null }],
  [
    'the other panel goes when the sidebar is too little',
    { rowWidth: 1124, leftWidth: 640, rightWidth: 540 },
    { collapseSidebar: false, displace: 'left' },
  ],
  ['both go', { rowWidth: 700, leftWidth: 540, rightWidth: 640 }, { collapseSidebar: true, displace: 'left' }],
  ['there is nothing to gain', { rowWidth: 700, rightWidth: 640, sidebarWidth: null }, nothing],
])('a panel opens on the right: %s', (_case, space, expected) => {
  // The case is spread last so that it can replace a default, as the final one does with a null
  // sidebar.
  expect(resolveSideZoneSpace({ leftWidth: 0, sidebarWidth: 272, opening: 'right', ...space })).toEqual(expected)
})
