/*
 * Types the maker of the plugin for file icon drawings.
 */
import type { Plugin } from 'vite'

export function fileIconSymbols(): Plugin
