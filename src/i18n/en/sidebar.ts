/**
 * Holds the English label that names the sidebar's width for assistive technology.
 */
export const sidebar = {
  'sidebar.resize.leftPanelAria': 'Sidebar width',
} as const
