import type { CSSProperties } from 'react'

// Text is sized and weighted through variables only. This file gives them their values (css-variables.ts writes them)
// and their roles, for views that style text inline. Sizes count in rem, so the interface font size scales them all.

// ---- the values

const textSizes = {
  '--text-markdown': '0.9375rem',
  '--text-code': '0.8125rem',
  '--text-ui-header': '0.875rem',
  '--text-ui-label': '0.8125rem',
  '--text-meta': '0.75rem',
  '--text-micro': '0.6875rem',
}

const regular = 'var(--ui-regular-font-weight, 400)'
const small = 'calc(1rem * var(--line-scale, 1))'
const normal = 'calc(1.25rem * var(--line-scale, 1))'
const reading = 'calc(1.6 * var(--line-scale, 1))'

const roleValues = {
  'ui-button': [normal, 'normal', '500'],
  'ui-button-small': [small, 'normal', '500'],
  'ui-button-large': [normal, 'normal', '600'],
  'ui-label': [small, 'normal', '500'],
  'ui-caption': [small, 'normal', regular],
  'ui-badge': [small, '0.01em', '600'],
  'ui-tooltip': [small, 'normal', regular],
  'ui-input': [normal, 'normal', regular],
  'ui-helper-text': [small, 'normal', regular],
  'code-inline': ['1.4', 'normal', '400'],
  'code-block': [normal, 'normal', '400'],
  'code-line-numbers': [normal, 'normal', '400'],
  'markdown-body': [reading, 'normal', regular],
  'markdown-body-small': [small, 'normal', regular],
  'markdown-body-large': [reading, 'normal', regular],
  'markdown-blockquote': [reading, 'normal', regular],
  'markdown-list': [reading, 'normal', regular],
  'markdown-link': [reading, 'normal', regular],
  'markdown-code': ['1.4', 'normal', '400'],
  'markdown-code-block': [normal, 'normal', '400'],
} satisfies Record<string, [lineHeight: string, letterSpacing: string, fontWeight: string]>

/** Every variable of the text sizes and roles with its value, in the order of the tables above. */
export function typographyVariables(): [name: string, value: string][] {
  const roles = Object.entries(roleValues).flatMap(([prefix, [lineHeight, letterSpacing, fontWeight]]): [string, string][] => [
    [`--${prefix}-line-height`, lineHeight],
    [`--${prefix}-letter-spacing`, letterSpacing],
    [`--${prefix}-font-weight`, fontWeight],
  ])
  return [...Object.entries(textSizes), ...roles]
}

// ---- the roles

type TextSize = keyof typeof textSizes
type TextStyle = { fontSize: string; lineHeight: string; letterSpacing: string; fontWeight: string }

function size(name: TextSize) {
  return { fontSize: `var(${name})` }
}

function role(name: TextSize, prefix: keyof typeof roleValues): TextStyle {
  return {
    fontSize: `var(${name})`,
    lineHeight: `var(--${prefix}-line-height)`,
    letterSpacing: `var(--${prefix}-letter-spacing)`,
    fontWeight: `var(--${prefix}-font-weight)`,
  }
}

export const typographyTokens = {
  semanticMarkdown: size('--text-markdown'),
  semanticCode: size('--text-code'),
  uiHeader: size('--text-ui-header'),
  uiLabel: size('--text-ui-label'),
  meta: size('--text-meta'),
  micro: size('--text-micro'),
  ui: {
    button: role('--text-ui-label', 'ui-button'),
    buttonSmall: role('--text-meta', 'ui-button-small'),
    buttonLarge: role('--text-ui-label', 'ui-button-large'),
    label: role('--text-meta', 'ui-label'),
    caption: role('--text-micro', 'ui-caption'),
    badge: role('--text-micro', 'ui-badge'),
    tooltip: role('--text-micro', 'ui-tooltip'),
    input: role('--text-ui-label', 'ui-input'),
    helperText: role('--text-meta', 'ui-helper-text'),
  },
  code: {
    inline: role('--text-code', 'code-inline'),
    block: role('--text-code', 'code-block'),
    lineNumbers: role('--text-micro', 'code-line-numbers'),
  },
  markdown: {
    body: role('--text-markdown', 'markdown-body'),
    bodySmall: role('--text-meta', 'markdown-body-small'),
    bodyLarge: role('--text-markdown', 'markdown-body-large'),
    blockquote: role('--text-markdown', 'markdown-blockquote'),
    list: role('--text-markdown', 'markdown-list'),
    link: role('--text-markdown', 'markdown-link'),
    code: role('--text-code', 'markdown-code'),
    codeBlock: role('--text-code', 'markdown-code-block'),
  },
  tool: {
    collapsed: role('--text-code', 'code-block'),
    popup: role('--text-code', 'code-block'),
    inline: role('--text-code', 'code-inline'),
  },
}
export type TypographyTokens = typeof typographyTokens

// ---- tool cards

const toolCardPaddings = { collapsed: '0.375rem', popup: '0.75rem', popupContainer: '1rem' }

function toolCardStyle(text: TextStyle, padding: string, borderRadius: string | number): CSSProperties {
  return { ...text, background: 'transparent', margin: 0, padding, borderRadius }
}

export const toolCardStyles = {
  padding: toolCardPaddings,
  /** Hex digits to put behind a six-digit colour. */
  backgroundOpacity: { muted: '30', mutedAlt: '50' },
  getCollapsedStyles: () => toolCardStyle(typographyTokens.tool.collapsed, toolCardPaddings.collapsed, 0),
  getPopupStyles: () => toolCardStyle(typographyTokens.tool.popup, toolCardPaddings.popup, '0.75rem'),
  getPopupContainerStyles: (): CSSProperties => ({
    ...toolCardStyle(typographyTokens.tool.popup, toolCardPaddings.popupContainer, '0.5rem'),
    overflowX: 'auto',
  }),
  getInlineStyles: (): CSSProperties => ({ ...typographyTokens.tool.inline }),
}
