/*
 * Types the maker of the plugin that answers icon drawings.
 */
import type { Plugin } from 'vite'

export function iconMarkup(): Plugin
