/*
 * The colours of the two default themes, used where none was chosen or the chosen one is gone. The
 * first script of every page paints their backgrounds before it knows the theme, and a test holds
 * both values, so `background` cannot change here alone.
 */
import type { ThemeDefinition } from '../../contract/themes'

/**
 * Unlike in the other dark themes, the text on the accent is a brown of its own and not the page's
 * background. `selection` with `14` (20 of 255, about 8 percent) lies between `hover` at 6 and
 * `active` at 10, so a chosen row stays distinct from both.
 */
export const morvalenDark: ThemeDefinition = {
  metadata: { id: 'morvalen-dark', name: 'Morvalen Dark', variant: 'dark' },
  colors: {
    primary: { base: '#edb449', foreground: '#1d1609' },
    surface: {
      background: '#171515',
      foreground: '#ebe6df',
      muted: '#1c1a19',
      mutedForeground: '#a49c93',
      elevated: '#22201e',
      subtle: '#1f1d1b',
    },
    interactive: {
      border: '#2d2a27',
      borderHover: '#3b3733',
      hover: '#ebe6df0f',
      active: '#ebe6df1a',
      selection: '#ebe6df14',
      cursor: '#edb449',
    },
    status: { error: '#f2777a', warning: '#e6a35c', success: '#8fbf7f', info: '#7fb2d9' },
    syntax: {
      base: {
        comment: '#978e84',
        keyword: '#e09a6b',
        string: '#a3c585',
        number: '#d6a6c9',
        function: '#8fb8dd',
        variable: '#ebe6df',
        type: '#d9c27e',
        operator: '#a49c93',
      },
      tokens: { keywordImport: '#e09a6b', punctuation: '#a49c93' },
      highlights: {
        diffAdded: '#8fbf7f',
        diffAddedBackground: '#8fbf7f1c',
        diffRemoved: '#f2777a',
        diffRemovedBackground: '#f2777a1a',
      },
    },
    pr: { merged: '#b99ae0' },
    chat: { userMessageBackground: '#26231f' },
    markdown: { link: '#edb449' },
    tools: { description: '#a49c93', edit: { lineNumber: '#a49c93' } },
  },
}

/**
 * Shares its accent with the dark theme, where it also serves as cursor and link. On this
 * background it reaches a contrast of only about 1.8, so those roles have darker colours:
 * `#a06c0c` has about 4.4, enough for the 3 that the focus outline needs but not for the 4.5 of
 * text, and the link therefore takes `#855600` with about 6.2.
 */
export const morvalenLight: ThemeDefinition = {
  metadata: { id: 'morvalen-light', name: 'Morvalen Light', variant: 'light' },
  colors: {
    primary: { base: '#edb449', foreground: '#1d1609' },
    surface: {
      background: '#fffdf4',
      foreground: '#2b2722',
      muted: '#faf6e9',
      mutedForeground: '#6b6358',
      elevated: '#ffffff',
      subtle: '#f6f1e3',
    },
    interactive: {
      border: '#eae3d1',
      borderHover: '#d8cfb9',
      hover: '#2b27220a',
      active: '#2b272214',
      selection: '#2b27221f',
      // The accent itself is too light to outline anything here.
      borderFocus: '#a06c0c',
      focus: '#a06c0c',
      cursor: '#a06c0c',
    },
    status: { error: '#b3392f', warning: '#955400', success: '#366c31', info: '#2b6a94' },
    syntax: {
      base: {
        comment: '#706759',
        keyword: '#a14a12',
        string: '#4a7026',
        number: '#8a3f78',
        function: '#2b5f8f',
        variable: '#2b2722',
        type: '#7a5a12',
        operator: '#6b6358',
      },
      tokens: { keywordImport: '#a14a12', punctuation: '#6b6358' },
      highlights: {
        diffAdded: '#366c31',
        diffAddedBackground: '#366c311a',
        diffRemoved: '#b3392f',
        diffRemovedBackground: '#b3392f14',
      },
    },
    pr: { merged: '#7547b3' },
    chat: { userMessageBackground: '#f4eedd' },
    markdown: { link: '#855600' },
    tools: { description: '#6b6358', edit: { lineNumber: '#6b6358' } },
  },
}
