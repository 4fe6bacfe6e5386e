/*
 * Types the maker of the plugin that checks worker chunks.
 */
import type { Plugin } from 'vite'

export function keepWorkerEntriesAlone(): Plugin
