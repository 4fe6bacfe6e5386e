/*
 * Two themes whose surfaces, texts and accents are pure greys, so that colour is left to status,
 * code, links and merged pull requests. Their ids and names have to differ from those of all other
 * built-in themes, and a test expects as many light themes as dark ones.
 */
import type { ThemeDefinition } from '../../contract/themes'

/**
 * The accent is nearly the colour of the text, so links have a blue of their own; without
 * `markdown.link` the readability check would take the accent for them. `active` lays about 10
 * percent of the text colour over what is below: on `#0e0e0e` that gives about `#242424`.
 */
export const plainDark: ThemeDefinition = {
  metadata: { id: 'plain-dark', name: 'Plain Dark', variant: 'dark' },
  colors: {
    primary: { base: '#ebebeb', foreground: '#0e0e0e' },
    surface: {
      background: '#0e0e0e',
      foreground: '#e4e4e4',
      muted: '#121212',
      mutedForeground: '#a4a4a4',
      elevated: '#181818',
      subtle: '#151515',
    },
    interactive: {
      border: '#1f1f1f',
      borderHover: '#2c2c2c',
      hover: '#e4e4e40f',
      active: '#e4e4e41a',
      selection: '#e4e4e414',
      cursor: '#ebebeb',
    },
    status: { error: '#f5837c', warning: '#e5ab66', success: '#87c788', info: '#77b6e1' },
    syntax: {
      base: {
        comment: '#909090',
        keyword: '#bda7e6',
        string: '#8ac596',
        number: '#dfa779',
        function: '#83bbea',
        variable: '#e4e4e4',
        type: '#73c5c4',
        operator: '#a4a4a4',
      },
      tokens: { keywordImport: '#bda7e6', punctuation: '#a4a4a4' },
      highlights: {
        diffAdded: '#87c788',
        diffAddedBackground: '#87c7881c',
        diffRemoved: '#f5837c',
        diffRemovedBackground: '#f5837c1a',
      },
    },
    pr: { merged: '#b89aed' },
    chat: { userMessageBackground: '#1b1b1b' },
    markdown: { link: '#86beee' },
    tools: { description: '#a4a4a4', edit: { lineNumber: '#a4a4a4' } },
  },
}

/**
 * `background` and `elevated` are both white, so a raised area cannot be told from the page by its
 * fill. The accent turns from nearly white to nearly black, and its text from dark to white.
 * Hovering on white gives about `#f7f7f7`, almost the same as `muted`.
 */
export const plainLight: ThemeDefinition = {
  metadata: { id: 'plain-light', name: 'Plain Light', variant: 'light' },
  colors: {
    primary: { base: '#222222', foreground: '#ffffff' },
    surface: {
      background: '#ffffff',
      foreground: '#292929',
      muted: '#f8f8f8',
      mutedForeground: '#5f5f5f',
      elevated: '#ffffff',
      subtle: '#f3f3f3',
    },
    interactive: {
      border: '#e3e3e3',
      borderHover: '#cecece',
      hover: '#2929290a',
      active: '#29292914',
      selection: '#2929291f',
      cursor: '#222222',
    },
    status: { error: '#a72629', warning: '#874e00', success: '#2c6a31', info: '#176490' },
    syntax: {
      base: {
        comment: '#676767',
        keyword: '#663e9e',
        string: '#1d6835',
        number: '#903a03',
        function: '#1157a4',
        variable: '#292929',
        type: '#006670',
        operator: '#5f5f5f',
      },
      tokens: { keywordImport: '#663e9e', punctuation: '#5f5f5f' },
      highlights: {
        diffAdded: '#2c6a31',
        diffAddedBackground: '#2c6a311a',
        diffRemoved: '#a72629',
        diffRemovedBackground: '#a7262914',
      },
    },
    pr: { merged: '#6e3ead' },
    chat: { userMessageBackground: '#eeeeee' },
    markdown: { link: '#155aa7' },
    tools: { description: '#5f5f5f', edit: { lineNumber: '#5f5f5f' } },
  },
}
