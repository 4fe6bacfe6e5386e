/*
 * Types the maker of the plugin that shortens schema code.
 */
import type { Plugin } from 'vite'

export function trimSchemas(): Plugin
