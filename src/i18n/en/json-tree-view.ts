/**
 * Gives the texts of a JSON tree. One entry has its own wording because "1 items" would be wrong;
 * for 3 entries {count} makes "3 items".
 */
export const jsonTreeView = {
  'jsonTreeView.actions.expandAll': 'Expand all',
  'jsonTreeView.actions.collapseAll': 'Collapse all',
  'jsonTreeView.itemSingle': '1 item',
  'jsonTreeView.itemPlural': '{count} items',
  'jsonTreeView.error.invalidJsonTitle': 'This is not valid JSON',
  'jsonTreeView.error.emptyJson': 'The text is empty.',
} as const
