/*
 * A dark and a light table with the same keys, so that each role has a counterpart in the other
 * variant. Status colours and the one for merged pull requests are the same as in the Fernmoor and
 * Plain themes; what sets these two apart is the accent, the surfaces and the code.
 */
import type { ThemeDefinition } from '../../contract/themes'

/**
 * The accent colours keywords as well as cursor and links, so a new accent has to be copied to all
 * of them, including `keywordImport`. Text on the accent has the colour of the page's background,
 * which ties its contrast to both values.
 */
export const plumstoneDark: ThemeDefinition = {
  metadata: { id: 'plumstone-dark', name: 'Plumstone Dark', variant: 'dark' },
  colors: {
    primary: { base: '#eb94c6', foreground: '#1a171d' },
    surface: {
      background: '#1a171d',
      foreground: '#e6e3e9',
      muted: '#1e1b21',
      mutedForeground: '#a7a2ab',
      elevated: '#242027',
      subtle: '#211d24',
    },
    interactive: {
      border: '#2d2830',
      borderHover: '#3b363f',
      hover: '#e6e3e90f',
      active: '#e6e3e91a',
      selection: '#e6e3e914',
      cursor: '#eb94c6',
    },
    status: { error: '#f5837c', warning: '#e5ab66', success: '#87c788', info: '#77b6e1' },
    syntax: {
      base: {
        comment: '#938e98',
        keyword: '#eb94c6',
        string: '#d6ac72',
        number: '#ed9c8e',
        function: '#b3a9f0',
        variable: '#e6e3e9',
        type: '#73c4c8',
        operator: '#a7a2ab',
      },
      tokens: { keywordImport: '#eb94c6', punctuation: '#a7a2ab' },
      highlights: {
        diffAdded: '#87c788',
        diffAddedBackground: '#87c7881c',
        diffRemoved: '#f5837c',
        diffRemovedBackground: '#f5837c1a',
      },
    },
    pr: { merged: '#b89aed' },
    chat: { userMessageBackground: '#28232c' },
    markdown: { link: '#eb94c6' },
    tools: { description: '#a7a2ab', edit: { lineNumber: '#a7a2ab' } },
  },
}

/**
 * Keywords are a little darker than the accent here, not equal to it as in the dark theme.
 * `selection` is stronger than `active`, 12 percent against 8: on the page's background a chosen
 * row becomes about `#e2dfe2`, and the text on it has to be readable there, too.
 */
export const plumstoneLight: ThemeDefinition = {
  metadata: { id: 'plumstone-light', name: 'Plumstone Light', variant: 'light' },
  colors: {
    primary: { base: '#9b3876', foreground: '#ffffff' },
    surface: {
      background: '#fbf8fb',
      foreground: '#2c272c',
      muted: '#f6f1f5',
      mutedForeground: '#635c63',
      elevated: '#fffeff',
      subtle: '#f2ebf1',
    },
    interactive: {
      border: '#e7e1e6',
      borderHover: '#d2cbd1',
      hover: '#2c272c0a',
      active: '#2c272c14',
      selection: '#2c272c1f',
      cursor: '#9b3876',
    },
    status: { error: '#a72629', warning: '#874e00', success: '#2c6a31', info: '#176490' },
    syntax: {
      base: {
        comment: '#6b656a',
        keyword: '#91256c',
        string: '#7b4c00',
        number: '#92361f',
        function: '#5a43a4',
        variable: '#2c272c',
        type: '#006670',
        operator: '#635c63',
      },
      tokens: { keywordImport: '#91256c', punctuation: '#635c63' },
      highlights: {
        diffAdded: '#2c6a31',
        diffAddedBackground: '#2c6a311a',
        diffRemoved: '#a72629',
        diffRemovedBackground: '#a7262914',
      },
    },
    pr: { merged: '#6e3ead' },
    chat: { userMessageBackground: '#eee6ed' },
    markdown: { link: '#9b3876' },
    tools: { description: '#635c63', edit: { lineNumber: '#635c63' } },
  },
}
