/*
 * Types the plugin maker that splits texts and icons.
 */
import type { Plugin } from 'vite'

export function splitStartData(): Plugin
