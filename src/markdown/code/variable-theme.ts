/*
 * Builds a shiki theme whose colours are references to CSS variables, apart from a transparent
 * background. Base names and token names each become a var(...) string; tokenColorsFromSyntax
 * spreads these over the scopes of code, and rules for markdown's own markup are added after them.
 */
import type { ThemeRegistration } from 'shiki/core'
import { resolveSyntaxTokens } from '../../theme/syntax-tokens'
import { tokenColorsFromSyntax } from './textmate-theme'

/**
 * Literal names, so that the record type in createVariableTheme knows each of them and
 * base.keyword is a checked property.
 */
const baseNames = ['foreground', 'comment', 'keyword', 'string', 'number', 'function', 'variable', 'type', 'operator'] as const

export const variableThemeName = 'morvalen-md'

/** A terminal's own sixteen colours don't know whether they stand on light or dark; these do. */
const terminalColors = {
  Black: 'foreground',
  Red: 'deleted',
  Green: 'inserted',
  Yellow: 'number',
  Blue: 'function',
  Magenta: 'keyword',
  Cyan: 'type',
  White: 'foreground',
  BrightBlack: 'comment',
  BrightRed: 'deleted',
  BrightGreen: 'inserted',
  BrightYellow: 'number',
  BrightBlue: 'function',
  BrightMagenta: 'keyword',
  BrightCyan: 'type',
  BrightWhite: 'foreground',
}

/** A theme whose colours are the variables of `markdownSyntaxVariables`: what it coloured follows every theme of the application. */
export function createVariableTheme(): ThemeRegistration {
  // Each name becomes a reference to its variable: 'keyword' gives var(--md-syntax-keyword).
  // Object.fromEntries forgets which keys there are, hence the cast below.
  const variables = Object.fromEntries(baseNames.map((name) => [name, `var(--md-syntax-${name})`]))
  const base = { background: 'transparent', ...(variables as Record<(typeof baseNames)[number], string>) }
  // Here resolveSyntaxTokens serves for its keys alone; what it resolved is dropped and replaced
  // by a variable of the same name. A token it gains later gets a variable without a change here,
  // but the style sheet has to define that one too.
  const tokens = Object.fromEntries(Object.keys(resolveSyntaxTokens({ base })).map((name) => [name, `var(--md-token-${name})`]))
  return {
    name: variableThemeName,
    colors: {
      'editor.background': base.background,
      'editor.foreground': base.foreground,
      ...Object.fromEntries(Object.entries(terminalColors).map(([name, color]) => [`terminal.ansi${name}`, `var(--md-syntax-${color})`])),
    },
    tokenColors: [
      ...tokenColorsFromSyntax({ base, tokens }),
      { scope: ['markup.inline.raw.string.markdown'], settings: { foreground: 'var(--md-syntax-code)' } },
      { scope: ['markup.bold', 'punctuation.definition.bold'], settings: { fontStyle: 'bold' } },
      { scope: ['markup.italic', 'punctuation.definition.italic'], settings: { fontStyle: 'italic' } },
      { scope: ['markup.heading', 'markup.heading entity.name'], settings: { foreground: base.keyword, fontStyle: 'bold' } },
      { scope: ['markup.inserted', 'punctuation.definition.inserted'], settings: { foreground: 'var(--md-syntax-inserted)' } },
      {
        scope: ['markup.deleted', 'punctuation.definition.deleted', 'invalid', 'invalid.illegal'],
        settings: { foreground: 'var(--md-syntax-deleted)' },
      },
    ],
  }
}
