/** The sizes of texts, and the line heights that views of their own need. Sizes count in rem, so the interface font size scales them all. */
export const typographyVariables = {
  '--text-markdown': '0.9375rem',
  '--text-code': '0.8125rem',
  '--text-ui-header': '0.875rem',
  '--text-ui-label': '0.8125rem',
  '--text-meta': '0.75rem',
  '--text-micro': '0.6875rem',
  '--markdown-body-line-height': 'calc(1.6 * var(--line-scale, 1))',
  '--markdown-code-block-line-height': 'calc(1.25rem * var(--line-scale, 1))',
}
